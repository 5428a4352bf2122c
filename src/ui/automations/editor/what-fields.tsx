/*
 * Draws the part of the editor that sets what a run does: a written prompt with an agent, or a
 * saved action. It keeps no state; edits go to the parent as partial changes of the editor state.
 * Both the prompt and the action id stay in the form whichever mode is shown, so switching back
 * brings the earlier entry up again. The agent settings appear only with a prompt.
 */
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { actionsSettingKey } from '#contract/prompts/actions.ts'
import { LaunchAgentSettings } from '#ui/agents/settings/launch-agent-settings.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { SegmentedControl } from '#ui/components/inputs/segmented-control.tsx'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { listNamedActions } from '#ui/foundation/settings/named-actions.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useAgentAccounts } from '#ui/work/agents/use-account-data.ts'
import styles from '../automations.module.css'
import type { EditorState } from './editor-state.ts'

interface WhatFieldsProps {
  /**
   * Prefix for the ids of the controls, which tie each label to its field.
   */
  id: string
  state: EditorState
  /**
   * One message for both modes; it appears at whichever of the two fields is visible.
   */
  error: PlainMessageKey | undefined
  /**
   * Takes only the changed top-level fields. A nested `form` must be passed whole, which `setForm`
   * below takes care of.
   */
  onChange: (changes: Partial<EditorState>) => void
  /** Hears what changes without the person's doing. */
  onCorrect: (changes: Partial<EditorState>) => void
}

/** What a run does, and which agent does it. */
export function WhatFields({ id, state, error, onChange, onCorrect }: WhatFieldsProps) {
  const t = useTranslation()
  // The stored setting, from which `listNamedActions` builds the menu with translated titles.
  const { value: stored } = useAppSetting(actionsSettingKey)
  // `find` looks up one account for the sign-in check, and `agents` supplies the name for the
  // warning. If the agent isn't in that list, the warning falls back to its id.
  const { agents, find } = useAgentAccounts()
  const { form, mode, agent } = state
  // A null adapter means that no agent is chosen here and the inherited one applies.
  const { adapterIdOverride: adapterId, accountId } = agent
  // Warns only when the account is known to be signed out. For an inherited agent nothing is
  // looked up, and an account that isn't found gives `undefined`, which the strict comparison
  // turns into no warning. The warning doesn't block saving from here; it is only a status text.
  const isSignedOut = adapterId !== null && find(adapterId, accountId)?.signedOut === true
  // Stays undefined without an error, so the field shows no message. `as const` keeps `tone` as
  // the literal "error" where it would otherwise widen to any string.
  const message = error && ({ tone: 'error', text: t(error) } as const)
  // Copies the other form fields along, since `onChange` gets `form` as a single value and a
  // partial one would lose the rest.
  const setForm = (changes: Partial<EditorState['form']>) => onChange({ form: { ...form, ...changes } })
  return (
    <>
      <SegmentedControl
        aria-label={t('automations.editor.mode')}
        value={mode}
        options={(['prompt', 'action'] as const).map((value) => ({
          value,
          label: t(`automations.editor.mode.${value}`),
        }))}
        onChange={(value) => onChange({ mode: value })}
      />
      {mode === 'action' ? (
        <Field label={t('automations.editor.action')} htmlFor={`${id}-action`} message={message}>
          <Select value={form.actionId} onValueChange={(actionId) => setForm({ actionId })}>
            <SelectTrigger id={`${id}-action`}>
              <SelectValue placeholder={t('automations.editor.action.choose')} />
            </SelectTrigger>
            <SelectContent>
              {listNamedActions(stored, t).map(({ id: actionId, title }) => (
                <SelectItem key={actionId} value={actionId}>
                  {title}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        </Field>
      ) : (
        <>
          <Field label={t('automations.editor.prompt')} htmlFor={`${id}-prompt`} message={message}>
            <TextArea
              id={`${id}-prompt`}
              rows={5}
              value={form.prompt}
              onChange={(event) => setForm({ prompt: event.target.value })}
            />
          </Field>
          <div role="group" aria-label={t('automations.editor.agent')} className={styles.agent}>
            <LaunchAgentSettings
              value={agent}
              strategy="acp"
              onStrategyChange={null}
              worktreePath={undefined}
              repoId={null}
              inherit={{
                label: t('automations.editor.agent.inherit'),
                description: t('automations.editor.agent.inheritHelp'),
              }}
              onChange={(value) => onChange({ agent: value })}
              onCorrect={(value) => onCorrect({ agent: value })}
            />
          </div>
          {isSignedOut && (
            <p role="status" className={styles.warning}>
              {t('automations.editor.agent.signedOut', {
                name: agents.find(({ id: each }) => each === adapterId)?.name ?? adapterId,
              })}
            </p>
          )}
        </>
      )}
    </>
  )
}
