/*
 * Passes requests about the desktop to the services that act on it: opening files and folders in
 * other programs, showing notifications, and storing what another desktop tells about itself.
 * Paths, ids and hand-off data go through schemas in checked before a service gets them. The first
 * group acts on the host, while the hand-off group changes settings through settingsWriter.
 */
import { isAbsolute } from 'node:path'
import { z } from 'zod'
import { linkMachineKey } from '#common/links/entity-link.ts'
import { showSystemNotification } from '#backend/server/host/system-notification.ts'
import { mergeWelcomeProjection } from '#backend/server/host/welcome-projection.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'

/** An absolute path. A relative one could begin with a dash, and be taken for an option by the program that gets it. */
const absolutePath = id.refine((path) => isAbsolute(path), 'It is not an absolute path')
/**
 * Lines and columns count from 1, so 0 is refused. A column may be left out, but not the line.
 */
const position = z.object({ line: z.int().min(1), column: z.int().min(1).optional() })

/** Requests to the desktop on which the back end runs. */
export const createDesktopHandlers = ({
  hostOperations,
  hostCapabilities,
  systemNotifier,
  logger,
}: Pick<BackendServices, 'hostOperations' | 'hostCapabilities' | 'systemNotifier' | 'logger'>) =>
  ({
    getHostCapabilities: () => hostCapabilities,
    getInstalledEditors: () => hostOperations.getInstalledEditors(),
    openInEditor: checked([id, absolutePath, optional(position)], (editorId, path, at) =>
      hostOperations.openInEditor(editorId, path, at),
    ),
    openInFileManager: checked([absolutePath], (folder) => hostOperations.openInFileManager(folder)),
    openInTerminal: checked([absolutePath], (folder) => hostOperations.openInTerminal(folder)),
    revealInFileManager: checked([absolutePath], (path) => hostOperations.revealInFileManager(path)),
    openFileWithDefaultApp: checked([absolutePath], (path) => hostOperations.openFileWithDefaultApp(path)),
    // Unlike its neighbours this has no schema here; the input goes on as it came, together with
    // the notifier and the logger.
    showSystemNotification: (input) => showSystemNotification(systemNotifier, input, logger),
  }) satisfies HandlerSet<'app'>

/**
 * Zero and negative times are refused, so an unset time has to be left out rather than sent as 0.
 */
const time = z.number().positive()
/**
 * Missing guideSuppressions become an empty record, which spares the merge a case.
 * toolbarSetupHidden can only be true or absent: a desktop can report that it was hidden, but
 * cannot send false to take that back.
 */
const welcomeState = z.object({
  welcomedAt: time.optional(),
  guideSuppressions: z.record(id, z.object({ at: time, revision: z.number() })).default({}),
  toolbarSetupHidden: z.literal(true).optional(),
})

/** Requests with which a desktop introduces itself to a back end on another machine. */
export const createDesktopHandOffHandlers = ({ db, settingsWriter }: Pick<BackendServices, 'db' | 'settingsWriter'>) =>
  ({
    mergeOnboardingHostProjection: checked([welcomeState], (projection) =>
      mergeWelcomeProjection(settingsWriter, projection),
    ),
    reportDesktopLinkHost: checked([id.max(255)], (host) => {
      // Writes only when the host differs, so a desktop that reports the same one at each start
      // causes no new write. The value is stored as JSON because it is read back parsed; without
      // stringify the two would not match.
      if (db.getSettingParsed(linkMachineKey) !== host) settingsWriter.set(linkMachineKey, JSON.stringify(host))
    }),
  }) satisfies HandlerSet<'app'>
