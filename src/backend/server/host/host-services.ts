/*
 * Builds the services for themes, files, actions and page requests, and returns them as one
 * object. The user themes come first, because the gallery, the host themes and the capabilities
 * are all made from them. The notifier, the host operations and the facts for log packages pass
 * through from the context unchanged.
 */
import { join } from 'node:path'
import type { HostCapabilities } from '#contract/requests/host.ts'
import type { Telemetry } from '#contract/usage-events.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { repositoryOperation } from '#backend/repos/facade/repository-operation.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { SettingsWriter } from '#backend/storage/settings-writer.ts'
import { createHostThemes } from '#backend/themes/host-themes.ts'
import { createThemeGallery } from '#backend/themes/theme-gallery.ts'
import { createUserThemes } from '#backend/themes/user-themes.ts'
import { createActions } from '../actions/actions.ts'
import { createPageRequests } from '../broker/page-requests.ts'
import { createFileLocator } from '../files/file-locator.ts'
import type { ServiceContext } from '../services.ts'

interface Neighbours {
  events: BackendEventEmitter
  settingsWriter: SettingsWriter
  telemetry: Telemetry | undefined
  lib: GitLibrary
  fetch: Fetch
}

/** Creates the services by which pages and agents use this machine. Building them touches no file. */
export function createHostServices(
  context: ServiceContext,
  { events, settingsWriter, telemetry, lib, fetch }: Neighbours,
) {
  const { db, dataDir, logger, trash, makerServices, onRelease, systemNotifier, hostOperations, logPackageHost } =
    context

  const userThemes = createUserThemes({
    folder: join(dataDir, 'themes'),
    trash,
    events,
    logger: logger.child('themes'),
  })
  // Registered as soon as the themes exist, so that releasing the back end disposes of them too.
  onRelease(() => userThemes.dispose())
  const themeGallery = createThemeGallery({ address: makerServices.themeGallery, fetch, userThemes })
  // These values are read once, while the services are built, and don't follow later changes.
  const hostCapabilities: HostCapabilities = {
    folder: userThemes.folder,
    trash: userThemes.hasTrash,
    gallery: themeGallery.isAvailable,
    // Snapshots lie with the drafts service, for whoever the account service knows.
    taskSharing: makerServices.account !== '' && makerServices.drafts !== '',
  }

  // Asks about a single path with interactive priority, as a person may be waiting for the file.
  const findIgnored = repositoryOperation(lib, (repo, relPath: string) =>
    lib.provider.getIgnoredPaths(repo.path, [relPath], { priority: 'interactive' }),
  )
  const fileLocator = createFileLocator({
    db,
    async isIgnored(worktreePath, relPath) {
      try {
        // Only one path was asked about, so a size above 0 means that this path is ignored. The
        // await stands inside the try, so a failed question to git is caught here.
        return (await findIgnored(worktreePath, relPath)).size > 0
      } catch (err) {
        // A file of an untrusted or broken repository can still be shown.
        logger.child('files').debug('git was not asked whether a file is ignored', { err })
        return false
      }
    },
  })

  return {
    systemNotifier,
    hostOperations,
    hostCapabilities,
    logPackageHost,
    fileLocator,
    userThemes,
    themeGallery,
    hostThemes: createHostThemes({ userThemes, db }),
    actions: createActions({ db, settingsWriter, telemetry }),
    pageRequests: createPageRequests(context, events),
  }
}
