/*
 * Holds the state of the import dialog, from a pasted link through its preview to the finished
 * task. A link is parsed, its snapshot loaded and a local repository suggested for each of the
 * snapshot's; the import then clones what was chosen for cloning and sends the mappings. Each
 * operation takes a number from the shared counter latest and, after waiting, changes the state
 * only if that number is still current. Editing the link or unmounting raises the counter too,
 * which turns answers still on their way into outdated ones.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { parseTaskShareUrl, type TaskShareReference } from '#common/sharing/share-link.ts'
import type { TaskShareImportProgress, TaskSharePreview } from '#common/sharing/task-share.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useShowTask } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { cloneOrAdoptRepository } from '#ui/providers/data/clone-repository.ts'
import { putCachedTask } from '#ui/work/tasks/tasks.ts'
import { waitForCatalogRemotes } from '#ui/tasks/launch/links/read-pasted-link.ts'
import { cloneChoice, initialRepoChoices, unmapped } from './repo-choices.ts'
import { shareErrorText } from './share-error-text.ts'

export type ImportStep = { step: 'clone'; repo: string } | TaskShareImportProgress

interface ImportState {
  link: string
  isInvalid: boolean
  pending: 'preview' | 'clone' | 'import' | null
  preview: TaskSharePreview | null
  error: string
  /** The chosen copy of each of the snapshot's repositories, by its key there. */
  choices: Readonly<Record<string, string>>
  progress: readonly ImportStep[]
}

/**
 * Ends an operation without touching the link, preview or choices, so a failed import can be tried
 * again with the same selection. nothingOpen drops the preview and choices as well.
 */
const idle = { isInvalid: false, pending: null, error: '', progress: [] } as const
const nothingOpen = { ...idle, preview: null, choices: {} }

/** Nothing for a text that is no share link. */
function readShareLink(link: string): TaskShareReference | undefined {
  try {
    return parseTaskShareUrl(link.trim())
  } catch {
    return undefined
  }
}

/** What an earlier link had shown must not be imported for this one. */
function openingOf(link: string) {
  const isValid = readShareLink(link) !== undefined
  return { ...nothingOpen, isInvalid: !isValid, pending: isValid ? ('preview' as const) : null }
}

/** Shows what a share link leads to, and makes a task of it. The latest operation alone changes what is seen. */
export function useShareImport(initialUrl: string | undefined, onClose: () => void) {
  const t = useTranslation()
  const { app, git, events } = useBackendClient()
  const queryClient = useQueryClient()
  const showTask = useShowTask()
  // A ref, because a running operation has to see the newest number at once and not the one from
  // its own render.
  const latest = useRef(0)
  const [state, setState] = useState<ImportState>(() => ({
    ...(initialUrl ? openingOf(initialUrl) : nothingOpen),
    link: initialUrl ?? '',
  }))
  // Merges into the state as it is by then, so calls made from an older render don't undo fields
  // they don't name.
  const change = (next: Partial<ImportState>) => setState((before) => ({ ...before, ...next }))

  async function readPreview(link: string): Promise<void> {
    // Raised before the link is checked, so even an invalid link makes an earlier request
    // outdated.
    const operation = (latest.current += 1)
    const isLatest = () => latest.current === operation
    const reference = readShareLink(link)
    if (!reference) return
    try {
      const preview = await app.previewTaskShare(reference)
      // Suggestions are a convenience: if they fail, the preview still appears and its
      // repositories count as unmapped.
      const choices = await suggestChoices(preview).catch(() => ({}))
      if (isLatest()) change({ ...idle, preview, choices })
    } catch (err) {
      if (isLatest()) change({ ...idle, error: shareErrorText(t, 'open', err) })
    }
  }

  async function suggestChoices({ repositories }: TaskSharePreview): Promise<Record<string, string>> {
    if (repositories.length === 0) return {}
    const repos = await app.getRepos()
    const remotes = await waitForCatalogRemotes({ git, queryClient }, repos)
    return initialRepoChoices(
      repositories,
      remotes.map((entry) => ({ id: entry.repoId, remotes: entry.remotes })),
    )
  }

  async function runShareImport(): Promise<void> {
    const { preview, choices } = state
    // Refuses a second run while anything is pending, and a run without a preview.
    if (!preview || state.pending) return
    const operation = (latest.current += 1)
    const isLatest = () => latest.current === operation
    change({ ...idle, pending: 'import' })
    const repoMappings: { key: string; repoId: string }[] = []
    // From remote address to repository id, so that two entries with the same address lead to one
    // clone and two mappings.
    const cloned = new Map<string, string>()
    try {
      for (const { key, name, remoteUrl } of preview.repositories) {
        const choice = choices[key] ?? unmapped
        if (choice === unmapped) continue
        // A clone choice without a remote address yields no mapping.
        if (choice !== cloneChoice) repoMappings.push({ key, repoId: choice })
        else if (remoteUrl !== null) {
          let repoId = cloned.get(remoteUrl)
          if (repoId === undefined) {
            addStep({ step: 'clone', repo: name }, 'clone')
            repoId = (await cloneOrAdoptRepository(app, git, queryClient, { url: remoteUrl })).id
            cloned.set(remoteUrl, repoId)
            // Whoever cancelled during the clone stops here, before the import is requested.
            if (!isLatest()) return
          }
          repoMappings.push({ key, repoId })
        }
      }
      // A clone step has set pending to 'clone'. It must be 'import' again before the request,
      // since followImport drops progress in any other state.
      change({ pending: 'import' })
      const { task } = await app.importTaskShare({ reference: preview.reference, repoMappings })
      // From here on nothing checks the counter again, because onClose may unmount the dialog and
      // raise it. The task is cached first, then the dialog closes and the task is opened.
      if (!isLatest()) return
      putCachedTask(queryClient, task)
      onClose()
      showTask({ taskId: task.id })
    } catch (err) {
      if (isLatest()) change({ ...idle, error: shareErrorText(t, 'open', err) })
    }
  }
  const addStep = (step: ImportStep, pending: 'clone' | 'import') =>
    setState((before) => ({ ...before, pending, progress: [...before.progress, step] }))

  const draftId = state.preview?.reference.draftId
  // As an effect event it reads the current draft id and pending value without a new subscription
  // at each render. Progress of other imports is ignored.
  const followImport = useEffectEvent((progress: TaskShareImportProgress) => {
    if (progress.draftId === draftId && state.pending === 'import') addStep(progress, 'import')
  })
  // The effect returns what the subscription returns, so React calls that to unsubscribe.
  useEffect(() => events.onTaskShareImportProgress((progress) => followImport(progress)), [events])

  // Whoever closes the dialog is not led elsewhere later, and gets no task for which a repository is still cloned.
  useEffect(() => () => void (latest.current += 1), [])

  // The initial state already shows this preview as pending or the link as invalid, so only the
  // reading is left to do.
  const previewInitial = useEffectEvent(() => initialUrl && void readPreview(initialUrl))
  // oxlint-disable-next-line react/set-state-in-effect -- only the answer sets something
  useEffect(() => void previewInitial(), [])

  return {
    ...state,
    setLink(link: string) {
      // An answer that is still to come belongs to the link before.
      latest.current += 1
      // Typing clears the preview and any error but doesn't judge the text; that waits for
      // previewShareLink.
      change({ ...nothingOpen, link })
    },
    choose: (key: string, choice: string) => change({ choices: { ...state.choices, [key]: choice } }),
    async previewShareLink(link: string): Promise<void> {
      // Clears the old preview before the request starts, so it can't be imported meanwhile.
      change(openingOf(link))
      await readPreview(link)
    },
    runShareImport,
  }
}
