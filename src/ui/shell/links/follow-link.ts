/*
 * Resolves a link through the app's client and turns the answer into navigation, a seeded
 * launcher, an import or a toast. Everything enters through followLink: a settings link branches
 * off early, and other links pass in order through resolving, seeding, importing, showing and the
 * closing notice. Imports run one at a time per page, under a shared busy flag. A link that has to
 * wait is queued, and the import that ends sends it through followLink again, so it is resolved
 * afresh against the state of that moment.
 */
import type { AnyRouter } from '@tanstack/react-router'
import type { DeepLinkResolution } from '#common/links/deep-link.ts'
import type { SessionTaskResult } from '#common/tasks/launch.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { tasksQuery } from '#ui/foundation/cache/tasks-query.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { openLauncher, readLauncherState } from '#ui/foundation/launcher/launcher-state.ts'
import { deepLinkNotice, deepLinkTaskId, type DeepLinkNotice } from '#ui/foundation/links/link-notice.ts'
import type { PendingLink } from '#ui/foundation/links/open-app-link.ts'
import { startAgentSessionImport, type AgentSessionCreation } from '#ui/foundation/links/session-import.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { showSession, showTask } from '#ui/foundation/routes/show-task.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { findSettingLocation } from '#ui/foundation/settings/settings-entries.ts'
import { readAdapters } from '../routes/navigation-intents.ts'
import { linkedSessions } from './linked-session.ts'
import { noticeActionButton, readLauncherSeed } from './notice-action.ts'

interface LinkContext {
  router: AnyRouter
  t: Translator
}

/** One per page: the import that runs, and the links that wait for it. */
const imports = { busy: false, waiting: [] as PendingLink[] }
/**
 * Counts up for the life of the page, so that two identical links still become two entries with
 * different ids.
 */
let lastSessionRequest = 0

/** Shows what a link names, or says why not. No prompt of a link is ever sent from here. */
export async function followLink(context: LinkContext, link: PendingLink, dequeued = false): Promise<void> {
  const { router, t } = context
  const { intent } = link
  try {
    // The await keeps a rejection inside this try; a bare return of the promise would bypass the
    // toast below.
    if (intent.target === 'settings-open') return await openSettings(context, intent.settingId)
    const { client } = contextOf(router)
    const resolved = await client.app.resolveDeepLink(intent)
    const host = getHostBridge()
    const remote = host?.bindingKind === 'remote'
    // With a bridge, only a remote binding counts as off the host. Without one the host name
    // decides: a page opened from localhost gives false, one from another machine's name gives
    // true.
    const offHost = remote || (!host && !['localhost', '127.0.0.1', '[::1]'].includes(location.hostname))

    const seed = resolved.target === 'task-new' ? await readLauncherSeed(router, resolved) : undefined
    if (seed) openLauncher('scratch', seed)
    const agentSessionCreation = await importSession(context, link, resolved, { offHost, dequeued })
    await showResolved(router, resolved)

    // Stays undefined when the seed has no links or the listing fails. The notice then gets no set
    // at all, which differs from an empty set that says nothing is connected.
    const providers = seed?.links && (await client.provider.listProviders().catch(() => undefined))
    const notice = deepLinkNotice({
      ...('url' in intent && { url: intent.url, kind: intent.kind, provider: intent.provider }),
      resolved,
      appUrl: link.url,
      remote,
      offHost,
      agentSessionCreation,
      cloneSeeded: seed?.pendingClones !== undefined,
      connectedProviderIds: providers && new Set(providers.filter(({ connected }) => connected).map(({ id }) => id)),
    })
    if (notice) showNotice(context, notice)
  } catch (cause) {
    // Failures end here instead of rejecting, so a queued link that fails does not stop the loop
    // that works through the queue.
    toast.error({ title: t('deepLink.failed'), cause })
  }
}

async function openSettings({ router, t }: LinkContext, settingId: string | undefined): Promise<void> {
  const { pages } = contextOf(router)
  const place = settingId ? findSettingLocation(pages, await readAdapters(router), settingId) : { to: '/settings' }
  if (place) await toPlace(router, 'settings', place)
  else toast.info({ id: 'deep-link', title: t('deepLink.settingNotFound') })
}

async function showResolved(router: AnyRouter, resolved: DeepLinkResolution): Promise<void> {
  // A known session goes before the task that holds it, and a known note before the bare task
  // further down.
  if ('session' in resolved && resolved.session.status === 'known') {
    const { sessionId, taskId } = resolved.session
    return showSession(router, { sessionId, taskId })
  }
  const taskId = deepLinkTaskId(resolved)
  if (!taskId) return
  if (resolved.target === 'note-open' && resolved.note.status === 'known') {
    const { note, section, comment } = resolved
    return showTask(router, { taskId, note: { noteId: note.noteId, section, comment } })
  }
  // The task is opened before the session request is queued, so a failure to show it leaves no
  // request behind.
  await showTask(router, { taskId })
  if (resolved.target === 'session-new' && resolved.worktree.status === 'known') {
    const { repoId, worktreeId, worktreePath } = resolved.worktree
    const { prompt = '', start = false } = resolved
    const id = String((lastSessionRequest += 1))
    linkedSessions.set([...linkedSessions.read(), { id, taskId, repoId, worktreeId, worktreePath, prompt, start }])
  }
}

async function importSession(
  context: LinkContext,
  link: PendingLink,
  resolved: DeepLinkResolution,
  facts: { offHost: boolean; dequeued: boolean },
): Promise<AgentSessionCreation> {
  if (resolved.target !== 'session-agent') return 'none'
  const { router, t } = context
  const { client, queryClient } = contextOf(router)
  const tasks = tasksQuery(client)
  // A failed load becomes false here, so the import is decided without the task list instead of
  // the whole link failing.
  const tasksLoaded = (await queryClient.ensureQueryData(tasks).catch(() => undefined)) !== undefined

  async function run(importing: Promise<SessionTaskResult>) {
    // Set before the first await, so a link that arrives while the request is under way finds the
    // flag raised.
    imports.busy = true
    try {
      const { task, sessionId } = await importing
      // Awaited so that a task list in use has been refetched before the new task is opened.
      await queryClient.invalidateQueries({ queryKey: tasks.queryKey, exact: true })
      await showTask(router, { taskId: task.id, sessionId })
    } catch (cause) {
      toast.error({ title: t('deepLink.importFailed'), cause })
    }
    // Reached after success and failure alike, and needed before the loop, which runs only while
    // nothing is busy. Say B and C wait: B is followed first, and if it starts an import, the flag
    // is up again, this loop ends, and B's own run goes on to C.
    imports.busy = false
    // A link that waited may name what has just been imported, and then starts nothing.
    while (!imports.busy && imports.waiting.length > 0) await followLink(context, imports.waiting.shift()!, true)
  }

  // The busy flag is read only now, after the wait for the task list, so an import that began in
  // the meantime counts.
  return startAgentSessionImport(
    resolved,
    { ...facts, tasksLoaded },
    {
      busy: imports.busy,
      later: ({ front }) => void imports.waiting[front ? 'unshift' : 'push'](link),
      // Nobody waits for run, so followLink can go on to its notice while the import is still
      // working; run reports its own failure.
      fromLive: ({ id, label }) => void run(client.app.orvaneizeExternalSession({ sessionId: id, name: label })),
      fromDiscovered: (session) =>
        void run(client.app.orvaneizeStoredSession({ ...session, title: session.title ?? undefined })),
    },
  )
}

function showNotice(context: LinkContext, { title, detail, sentence, action }: DeepLinkNotice): void {
  const { t } = context
  const button = action && noticeActionButton(action, context)
  // A link for a new task may have just opened the launcher, and then a button that must not act
  // over it is left out while the notice itself still appears.
  const isOffered = button && (button.allowOverLauncher || !readLauncherState().launcherOpen)
  toast.warning({
    id: 'deep-link',
    title: t(title.key, title.params),
    message: detail && t(detail.key),
    copyPayload: t(sentence.key, sentence.params),
    actions: isOffered ? [button] : [],
  })
}
