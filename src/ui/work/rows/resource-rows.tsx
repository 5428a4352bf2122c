/*
 * Builds the row objects that stand for a task's resources: tone, icon, name, a short line beside
 * the name, and tooltip rows. resourceRowModel works out the parts that the kinds share, then
 * spreads what the resource's own kind adds over them. For links, linkStateText gives one wording
 * that goes into both the line and the tooltip. foundByBranchRowModel makes the same shape from a
 * provider's pull request. No state is kept here: the translator, repository names and branch
 * lookup come in as arguments.
 */
import { isProviderId, providerNames } from '#common/providers/provider-ids.ts'
import type { ProviderPullRequest, ProviderPullRequestRow } from '#common/providers/rows.ts'
import { pullRequestStatus, toldPullRequestStatus } from '#common/tasks/link-status.ts'
import type { LinkResource, NoteResource, TaskResourceRecord, WorktreeResource } from '#common/tasks/task-resources.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { ResourceRowModel } from '../menus/resource-row-model.ts'
import { ResourceIcon, ResourceKindIcon, toneOfResource } from './resource-icons.tsx'
import { resourceLabel, shortReference } from './resource-label.ts'
import styles from './rows.module.css'

interface RowContext {
  t: Translator
  /** The repositories' names by id. */
  repoNames: ReadonlyMap<string, string>
  /** The branch that a worktree has checked out now. */
  branchOf?: ((worktree: WorktreeResource) => string | null | undefined) | undefined
}

const iconSize = 15
/**
 * Drops empty strings as well as null, undefined and false, so a missing part leaves no stray
 * separator: `joined(null, 'Shop')` is 'Shop'. With nothing left it returns '', which linkRow
 * relies on for its fallback.
 */
const joined = (...parts: readonly (string | null | undefined | false)[]) => parts.filter(Boolean).join(' · ')

/** The row of a task's resource. */
export function resourceRowModel(resource: TaskResourceRecord, context: RowContext): ResourceRowModel {
  const { t } = context
  const name = resourceLabel(t, resource)
  const row = { tone: toneOfResource(resource), icon: <ResourceIcon resource={resource} size={iconSize} />, name }
  const gone = t('taskDetail.tip.gone')
  switch (resource.kind) {
    case 'worktree':
      // worktreeRow brings a name of its own, so it has to be spread after `row`; in the other
      // order the checked-out branch would be replaced by the folder's name.
      return { ...row, ...worktreeRow(resource, name, context) }
    case 'folder': {
      const { description, onDisk, path } = resource
      // The path stays in the tooltip when the folder is gone, because the warning then takes its
      // place in the row.
      return {
        ...row,
        ...(onDisk ? { meta: path } : goneMeta(gone)),
        tip: {
          title: name,
          rows: [
            { label: t('taskDetail.tip.path'), value: path },
            description ? { label: t('taskDetail.tip.description'), value: description } : null,
            !onDisk && { value: gone, tone: 'warning' },
          ],
        },
      }
    }
    case 'file': {
      const { onDisk, owned, path } = resource
      // This comes before the ownership check, so a missing file says that it is gone even if it
      // belonged to the task's folder.
      if (!onDisk) return { ...row, ...goneMeta(gone) }
      const taskFolder = t('taskDetail.row.taskFolder')
      return { ...row, ...(owned ? { meta: taskFolder, metaText: taskFolder } : { meta: path }) }
    }
    case 'note':
      return { ...row, meta: t('taskDetail.row.markdown'), tip: { title: name, rows: noteTipRows(t, resource) } }
    case 'link':
      return { ...row, ...linkRow(t, resource, name) }
  }
}

/**
 * `meta` is an element here, for the warning colour, so `metaText` carries the same words as a
 * plain string.
 */
const goneMeta = (gone: string) => ({ meta: <span className={styles.warning}>{gone}</span>, metaText: gone })

function worktreeRow(
  worktree: WorktreeResource,
  label: string,
  { t, repoNames, branchOf }: RowContext,
): Pick<ResourceRowModel, 'name' | 'meta' | 'tip'> {
  const { base, goneAt, isMain, path, repo } = worktree
  // The name in the map wins over the one stored with the worktree, which serves only when the id
  // isn't in the map.
  const repoName = repoNames.get(repo.id) ?? repo.name
  // A lookup that is absent, or answers null or undefined, falls back to the recorded branch, and
  // then to the label: the folder's base name, or the text for a missing path.
  const name = branchOf?.(worktree) ?? worktree.branch ?? label
  return {
    name,
    meta: joined(base && t('taskDetail.worktree.fromBase', { base }), repoName),
    tip: {
      title: name,
      rows: [
        { label: t('taskDetail.tip.repo'), value: repoName },
        base !== null && { label: t('taskDetail.tip.base'), value: base },
        path === null ? { value: t('taskDetail.worktree.noPath') } : { label: t('taskDetail.tip.path'), value: path },
        isMain && { value: t('taskDetail.tip.mainWorktree') },
        goneAt !== null && { value: t('taskDetail.tip.gone') },
      ],
    },
  }
}

function noteTipRows(t: Translator, { addedBy, origin }: NoteResource) {
  // The origin is checked first, so a prompt or launch note counts as 'launch' whoever added it.
  // Any other note that wasn't added by an agent counts as the user's.
  const writer = origin === 'prompt' || origin === 'launch' ? 'launch' : addedBy === 'agent' ? 'agent' : 'user'
  return [
    { label: t('taskDetail.tip.type'), value: t('taskDetail.row.markdown') },
    { label: t('taskDetail.tip.origin'), value: t(`taskDetail.tip.origin.${writer}`) },
  ]
}

export function linkStateText(t: Translator, { draft, linkKind, merged, status }: LinkResource): string | undefined {
  // Trackers have states of their own, which are shown as they are named there.
  if (linkKind !== 'pr' && status !== 'opened' && status !== 'closed') return status ?? undefined
  // Reached by pull requests, and by other links whose status is exactly 'opened' or 'closed'. The
  // comparison is case-sensitive, so an issue with the status 'Closed' has already been returned
  // unchanged.
  const told = toldPullRequestStatus({ state: status, draft, merged })
  return told && t(`taskDetail.pr.${told}`)
}

/**
 * Says where a link leads, and its `state` when that isn't shown beside it. Empty for an address whose page was never
 * read.
 */
export function linkReferenceText({ identifier, provider }: LinkResource, state?: string): string {
  // An unknown provider simply leaves the host's name out of the text.
  const host = isProviderId(provider) ? providerNames[provider] : undefined
  return joined(identifier && shortReference(identifier), state, host)
}

function linkRow(t: Translator, link: LinkResource, name: string): Pick<ResourceRowModel, 'meta' | 'tip'> {
  const { headBranch, url } = link
  const state = linkStateText(t, link)
  // Only a leading http or https scheme is cut; an address with another scheme is shown whole.
  const address = url.replace(/^https?:\/\//, '')
  return {
    // A link without a title is named by its address.
    meta: linkReferenceText(link, state) || (name === url ? '' : address),
    tip: {
      title: name,
      rows: [
        state !== undefined && { label: t('taskDetail.tip.status'), value: state },
        headBranch !== null && { label: t('taskDetail.tip.branch'), value: headBranch },
        { label: t('taskDetail.tip.address'), value: address },
      ],
    },
  }
}

export type FoundPullRequest = Pick<ProviderPullRequestRow, 'providerId'> &
  Pick<ProviderPullRequest, 'url' | 'title' | 'number' | 'state' | 'draft' | 'merged' | 'headBranch'>

/** The row of a pull request that was found by a branch of the task, and isn't linked to it. */
export function foundByBranchRowModel(pullRequest: FoundPullRequest, t: Translator): ResourceRowModel {
  const { headBranch: branch, number, title, url } = pullRequest
  // One status serves both the icon and the tooltip, so the two can't disagree.
  const status = pullRequestStatus(pullRequest)
  const name = title || url
  const found = branch ? t('taskDetail.foundByBranchNamed', { branch }) : t('taskDetail.foundByBranch')
  // A number of zero or less is left out, so that only the text about the branch remains.
  return {
    tone: 'pr',
    icon: <ResourceKindIcon kind="pr" token={status} size={iconSize} />,
    name,
    meta: joined(number > 0 && `#${number}`, found),
    tip: {
      title: name,
      rows: [{ label: t('taskDetail.tip.status'), value: t(`taskDetail.pr.${status}`) }, { value: found }],
    },
  }
}
