/*
 * Renders the choice of folder and base branch for the runs and, for a trigger bound to another
 * machine, the choice of where it may run. The form belongs to the caller, and each edit goes up
 * as a partial change. The folder text is matched against the known repositories, and a match
 * switches on two git reads: its branches and its remotes. What they find becomes a help line or a
 * warning, while errors come in from the caller and take precedence over the warning.
 */
import { useQuery } from '@tanstack/react-query'
import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import type { AiTrigger } from '#common/automations/automation.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf } from '#ui/foundation/client/errors.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useBranchList } from '#ui/work/git/branch-reads.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import styles from '../automations.module.css'
import { needsFolder } from './editor-state.ts'
import { FolderChoice } from './folder-choice.tsx'
import { normalizeRemoteUrl } from './remote-identity.ts'
import type { RunOn, TriggerForm } from './trigger-input.ts'

interface WhereFieldsProps {
  id: string
  form: TriggerForm
  /**
   * Undefined leaves out the machine choice, since there is no binding to compare with.
   */
  saved: AiTrigger | undefined
  folderError: PlainMessageKey | undefined
  baseError: PlainMessageKey | undefined
  onChange: (changes: Partial<TriggerForm>) => void
}

/**
 * Limits what can be typed into the branch field. A value that reaches the form another way is not
 * cut.
 */
const longestBranchName = 255

/** The repository, or the folder of repositories, in which the runs work. */
export function WhereFields({ id, form, saved, folderError, baseError, onChange }: WhereFieldsProps) {
  const t = useTranslation()
  // The empty default means that no folder matches until the list has loaded, so no git read
  // starts before then.
  const { data: repos = [] } = useRepositoryList()
  const { rootFolder, provider, runOn } = form
  // Trailing slashes of either kind are ignored, so /work/app/ finds the repository at /work/app.
  // The rest has to match exactly, including letter case. A folder that merely contains
  // repositories finds none and gets no remote or branch warning.
  const repo = repos.find(({ path }) => path === rootFolder.replace(/[/\\]+$/, ''))
  // An undefined path keeps the remotes query from running. The branch is trimmed here for the
  // comparison, while the form keeps it as typed.
  const facts = useRepositoryFacts(repo?.path, form.baseBranch.trim())
  // One note at most: the trust warning comes first, and the missing branch is named only without
  // it. When neither holds, the value is false and the field shows no message.
  const note = facts.untrusted
    ? t('automations.runsIn.untrusted')
    : facts.baseMissing && t('automations.runsIn.base.missing', { branch: form.baseBranch.trim() })
  // Needs a saved machine that is not this one. A new trigger, one without a machine and one bound
  // to this machine all give false.
  const isBoundElsewhere = saved?.machineId !== undefined && !saved.onThisMachine
  return (
    <>
      <Field
        label={t('automations.runsIn.folder')}
        htmlFor={`${id}-folder`}
        optional={!needsFolder(provider)}
        message={folderError ? { tone: 'error', text: t(folderError) } : note ? { tone: 'warning', text: note } : null}
        help={repo && facts.remote}
      >
        <FolderChoice
          id={`${id}-folder`}
          repos={repos}
          repo={repo}
          value={rootFolder}
          withoutFolder={needsFolder(provider) ? undefined : t('automations.runsIn.any')}
          invalid={folderError !== undefined}
          onChange={(path) => onChange({ rootFolder: path })}
        />
      </Field>
      <BaseBranch
        id={id}
        value={form.baseBranch}
        error={baseError}
        onChange={(baseBranch) => onChange({ baseBranch })}
      />
      {isBoundElsewhere && (
        <SegmentedControl
          aria-label={t('automations.runsIn.machine')}
          value={runOn}
          options={(['any', 'here', 'bound'] as const satisfies readonly RunOn[]).map((value) => ({
            value,
            label: t(`automations.runsIn.machine.${value}`),
          }))}
          onChange={(value) => onChange({ runOn: value })}
        />
      )}
    </>
  )
}

/**
 * Gathers what git says about the matched repository. Each fact stays undefined or false until its
 * read has answered, so loading never shows as a problem.
 */
function useRepositoryFacts(repoPath: string | undefined, baseBranch: string) {
  const { git } = useBackendClient()
  const branches = useBranchList(repoPath)
  const { data: remotes } = useQuery({
    queryKey: queryKeys.gitRemotes(repoPath ?? ''),
    // The assertion holds because enabled stops the query while the path is undefined. The empty
    // string in the key merely fills the slot for that idle state.
    queryFn: () => git.listRemotes(repoPath!),
    enabled: repoPath !== undefined,
  })
  // Both forms of a name count, so a branch listed as origin/main with the short name main accepts
  // either spelling. Without a list the result is undefined, and baseMissing then stays false
  // instead of reporting every branch as missing.
  const names = branches.data?.flatMap(({ name, nameWithoutRemote }) => [name, nameWithoutRemote])
  return {
    remote: remotes && normalizeRemoteUrl(remotes),
    baseMissing: names !== undefined && baseBranch !== '' && !names.includes(baseBranch),
    untrusted: errorCodeOf(branches.error) === 'REPO_UNTRUSTED',
  }
}

interface BaseBranchProps {
  id: string
  value: string
  error: PlainMessageKey | undefined
  onChange: (value: string) => void
}

/**
 * Shows the branch on a button and edits it in a popover. There is no draft: each keystroke goes
 * straight to the form, so closing the popover in any way keeps what was typed. An empty value
 * stands for the default branch text.
 */
function BaseBranch({ id, value, error, onChange }: BaseBranchProps) {
  const t = useTranslation()
  // Also decides where the error shows: beside the input while open, under the button once closed,
  // so that it never appears twice.
  const [isOpen, setOpen] = useState(false)
  const label = t('automations.runsIn.base')
  const shown = value || t('automations.runsIn.base.default')
  return (
    <Field label={label} htmlFor={`${id}-base`} message={error && !isOpen ? { tone: 'error', text: t(error) } : null}>
      <Popover open={isOpen} onOpenChange={setOpen}>
        <PopoverTrigger asChild>
          <Button
            id={`${id}-base`}
            variant="outline"
            aria-label={`${label}: ${shown}`}
            aria-invalid={error !== undefined || undefined}
            className={styles.choice}
          >
            <span className={styles.choiceText} data-empty={value === '' || undefined}>
              {shown}
            </span>
            <ChevronDown aria-hidden className={iconClass()} />
          </Button>
        </PopoverTrigger>
        <PopoverContent align="end">
          <Field
            label={t('automations.runsIn.base.typed.label')}
            htmlFor={`${id}-typed-base`}
            message={error && { tone: 'error', text: t(error) }}
          >
            <Input
              id={`${id}-typed-base`}
              placeholder={t('automations.runsIn.base.typed.placeholder')}
              maxLength={longestBranchName}
              spellCheck={false}
              autoComplete="off"
              value={value}
              onChange={(event) => onChange(event.target.value)}
              onKeyDown={(event) => {
                // An Enter that confirms a candidate of an input method belongs to the composition
                // and must not close the popover.
                if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
                // Keeps the browser from acting on Enter itself, for instance by submitting a form
                // around the input.
                event.preventDefault()
                // With an error the popover stays open, which keeps the message next to the text
                // that caused it.
                if (!error) setOpen(false)
              }}
            />
          </Field>
        </PopoverContent>
      </Popover>
    </Field>
  )
}
