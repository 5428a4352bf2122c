/*
 * Renders the ready workspaces of one source as tick boxes on three levels: all of them, one
 * repository, one workspace. The selection is a set of keys that the caller holds. A tick on any
 * level goes through `choose`, which passes a new set up, and the state of the upper boxes is
 * derived from the set that comes down again, not stored.
 */
import { memo } from 'react'
import type { ImportWorkspace } from '#common/onboarding/import.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { formatRelativeTimeShort } from '#ui/shell/hooks/relative-age.ts'
import { countImportAgents, groupImportWorkspaces, ImportAgentCount, LetterAvatar } from './import-rows.tsx'
import styles from './import.module.css'

export interface ImportWorkspacePickerProps {
  sourceLabel: string
  /**
   * May include workspaces that aren't ready; the picker filters them out.
   */
  workspaces: readonly ImportWorkspace[]
  /** The keys of the chosen ones. */
  selected: ReadonlySet<string>
  /**
   * Gets the whole new set, not the difference.
   */
  onSelectedChange: (selected: ReadonlySet<string>) => void
  /**
   * The moment from which the age of the last activity is reckoned, the same for all rows.
   */
  now: number
  /** Bounds the list's height. */
  maxHeightClassName?: string | undefined
}

/**
 * Shared with the source panel, so that its test for "nothing to import" and the rows listed here
 * follow the same rule.
 */
export const canImport = ({ status }: ImportWorkspace): boolean => status === 'ready'

/** What can be imported of one app, by repository. */
export function ImportWorkspacePicker(props: ImportWorkspacePickerProps) {
  const { sourceLabel, workspaces, selected, onSelectedChange, now, maxHeightClassName } = props
  const t = useTranslation()
  // The boxes count these alone. A workspace that isn't ready is neither shown nor counted, even
  // if its key is in `selected`.
  const ready = workspaces.filter(canImport)

  // Serves one row, a repository or the whole list alike. Adding a key that is there, or deleting
  // one that isn't, changes nothing, so a mixed group needs no special case.
  function choose(those: readonly ImportWorkspace[], isChosen: boolean) {
    // A copy, because the set belongs to the caller and is read-only here.
    const next = new Set(selected)
    for (const { key } of those) {
      if (isChosen) next.add(key)
      else next.delete(key)
    }
    onSelectedChange(next)
  }
  // Gives false for none, true for all and 'mixed' for some: 1 chosen of 4 is 'mixed', 4 of 4 is
  // true. An empty list gives false, because zero is tested before the comparison with the length.
  const stateOf = (those: readonly ImportWorkspace[]) => {
    // Counts within the given workspaces instead of taking the size of `selected`, which also
    // holds keys of other groups.
    const chosen = those.filter(({ key }) => selected.has(key)).length
    return chosen === 0 ? false : chosen === those.length || 'mixed'
  }

  // The box for all appears from two ready workspaces on; with one it would merely double that
  // row's own box.
  return (
    <div role="group" aria-label={t('importApps.workspacesOf', { app: sourceLabel })} className={styles.picker}>
      {ready.length > 1 && (
        <LabelledCheckbox
          className={styles.all}
          checked={stateOf(ready)}
          onCheckedChange={(on) => choose(ready, on)}
          label={t('importApps.selectAll')}
        />
      )}
      <div className={mergeClassNames(styles.groups, maxHeightClassName)}>
        {groupImportWorkspaces(ready).map(({ repoRoot, repoName, workspaces: own }) => (
          <section key={repoRoot} aria-label={repoName}>
            <h3 title={repoRoot} className={styles.repo}>
              <Checkbox
                aria-label={t('importApps.selectRepo', { repo: repoName })}
                checked={stateOf(own)}
                onCheckedChange={(on) => choose(own, on === true)}
              />
              <LetterAvatar label={repoName} />
              <span className={styles.cut}>{repoName}</span>
            </h3>
            <ul>
              {own.map((workspace) => (
                <WorkspaceRow
                  key={workspace.key}
                  workspace={workspace}
                  isChosen={selected.has(workspace.key)}
                  now={now}
                  onChoose={(on) => choose([workspace], on)}
                />
              ))}
            </ul>
          </section>
        ))}
      </div>
    </div>
  )
}

interface WorkspaceRowProps {
  workspace: ImportWorkspace
  isChosen: boolean
  now: number
  onChoose: (isChosen: boolean) => void
}

const WorkspaceRow = memo(
  function WorkspaceRow({ workspace, isChosen, now, onChoose }: WorkspaceRowProps) {
    const t = useTranslation()
    // The branch is left out where it equals the title. The age is tested against null, so a
    // timestamp of 0 would still be shown.
    const { title, branch, sessions, lastActiveAt } = workspace
    return (
      <li className={styles.row}>
        <label className={styles.name}>
          <Checkbox checked={isChosen} onCheckedChange={(on) => onChoose(on === true)} />
          <TruncationTooltip content={title}>
            <span className={styles.cut}>{title}</span>
          </TruncationTooltip>
          {branch && branch !== title && <small className={styles.cut}>{branch}</small>}
        </label>
        <span className={styles.facts}>
          {countImportAgents(sessions).map((entry) => (
            <ImportAgentCount key={`${entry.adapterId} ${entry.resumable}`} entry={entry} />
          ))}
          {lastActiveAt !== null && <small>{formatRelativeTimeShort(t, lastActiveAt, now)}</small>}
        </span>
      </li>
    )
  },
  // A tick redraws its own row alone, in a list of thousands.
  (a, b) => a.workspace === b.workspace && a.isChosen === b.isChosen && a.now === b.now,
)
