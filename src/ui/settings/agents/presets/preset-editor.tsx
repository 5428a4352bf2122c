/*
 * Makes, changes or removes a preset, which is a named choice of an agent with its launch options.
 * The form holds the name and the choice as launch overrides, and `toPreset` turns it back into a
 * preset for storing. Saving checks the form, asks for confirmation if automations use the preset,
 * and then merges the edits into the currently stored list. The actions and automations that use
 * it are gathered from their own settings and queries, and both dialogs name them. A single
 * `dialog` state ensures that only one of these is open.
 */
import { useId, useState } from 'react'
import { isPresetSelection, parseAgentSelection } from '#common/agents/selection/agent-selection.ts'
import {
  agentPresetsKey,
  normalizePresetOptions,
  parseAgentPresets,
  toSelectionOverrides,
  type AgentPreset,
} from '#common/agents/selection/launch-options.ts'
import { actionsSettingKey } from '#contract/prompts/actions.ts'
import { LaunchAgentSettings } from '#ui/agents/settings/launch-agent-settings.tsx'
import { putPreset } from '#ui/agents/settings/presets.ts'
import { automationName, useAiTriggers } from '#ui/automations/data/triggers.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { mergeFields } from '#ui/foundation/drafts/merge-fields.ts'
import { useEdits } from '#ui/foundation/helpers/use-edits.ts'
import { useAppSetting, useChangeSharedSetting } from '#ui/foundation/settings/app-settings.ts'
import { listNamedActions } from '#ui/foundation/settings/named-actions.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { noLaunchOverrides, type SessionLaunchOverrides } from '#ui/work/agents/launch-choice.ts'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { useFinish } from '#ui/settings/frame/use-finish.ts'
import styles from '../agents.module.css'

interface PresetEditorProps {
  /** `new` for one that is to be made. */
  presetId: string
  onClose: () => void
}

export function PresetEditor({ presetId, onClose }: PresetEditorProps) {
  const t = useTranslation()
  const { loaded, value } = useAppSetting(agentPresetsKey)
  // The inner editor copies `before` into its form only once, so it must not mount until the
  // presets are there.
  if (!loaded) return <LoadingStatus label={t('common.loading')} />
  return <LoadedEditor before={parseAgentPresets(value).find(({ id }) => id === presetId)} onClose={onClose} />
}

interface LoadedEditorProps {
  before: AgentPreset | undefined
  onClose: () => void
}

/**
 * The order of the spreads counts: the neutral overrides fill every gap, the preset's options
 * replace them, and the preset's agent is set last. Without a preset nothing is overridden, so no
 * agent is chosen yet.
 */
const toOverrides = (preset: AgentPreset | undefined): SessionLaunchOverrides =>
  preset ? { ...noLaunchOverrides, ...preset.options, adapterIdOverride: preset.adapterId } : noLaunchOverrides

function LoadedEditor({ before, onClose }: LoadedEditorProps) {
  const t = useTranslation()
  const id = useId()
  /** One id for all tries: a save may have succeeded though its answer was lost. */
  const [presetId] = useState(() => before?.id ?? crypto.randomUUID())
  // `first` is kept beside the edited form because `save` needs the opened state as the base of
  // its merge.
  const { first, form, isEdited, change, correct } = useEdits(() => ({
    name: before?.name ?? '',
    agent: toOverrides(before),
  }))
  const { name, agent } = form
  // Errors on the fields stay hidden until the first attempt to save, so an empty new form does
  // not open with complaints.
  const [isTried, setTried] = useState(false)
  const [failure, setFailure] = useState<string>()
  // `use` asks before saving a preset that automations rely on, `remove` asks before deleting.
  const [dialog, setDialog] = useState<'use' | 'remove' | null>(null)
  const [isFinished, finish] = useFinish(onClose)
  const { isPending, mutateAsync } = useChangeSharedSetting()
  const users = usePresetUsers(before?.id)
  // The change is a function of what is stored at the time of writing, so presets that other
  // windows added are kept.
  const store = (next: (presets: readonly AgentPreset[]) => AgentPreset[]) =>
    mutateAsync({ key: agentPresetsKey, change: (stored) => next(parseAgentPresets(stored)) })

  const adapterId = agent.adapterIdOverride
  // Used for the opened form as well as the edited one. Both are trimmed and normalized alike, so
  // such differences do not pass for edits in the merge. The empty adapter id can only come from
  // an opened form without an agent, because `save` refuses to go on without one.
  const toPreset = (edited: typeof form): AgentPreset => ({
    id: presetId,
    name: edited.name.trim(),
    adapterId: edited.agent.adapterIdOverride ?? '',
    options: normalizePresetOptions(edited.agent),
  })
  // A name of spaces only counts as missing, since it would be trimmed to nothing.
  const nameError = name.trim() ? undefined : t('settings.agentPresets.nameMissing')
  const agentError = adapterId === null ? t('settings.agentPresets.agentMissing') : undefined

  async function save({ isConfirmed }: { isConfirmed: boolean }): Promise<boolean> {
    // Set before any check, so that an attempt that is refused shows why.
    setTried(true)
    if (isPending || nameError || adapterId === null) return false
    // Only automations call for a confirmation. A preset used by actions alone is saved at once,
    // though the dialog lists the actions too when it opens.
    if (users.automations.length > 0 && !isConfirmed) {
      setDialog('use')
      return false
    }
    setFailure(undefined)
    const preset = toPreset(form)
    try {
      await store((presets) => {
        // A new preset, or one that was removed elsewhere, has no stored state. The edited one
        // stands in for it, so the merge has nothing to reconcile and the preset is put into the
        // list.
        const stored = presets.find(({ id: each }) => each === presetId) ?? preset
        // The agent and its options are merged as one unit, because options such as a model belong
        // to their agent. If only the name was edited to `Swifter` while another window chose
        // `claude` with `large`, the result has the new name and that whole pair. Merged apart,
        // one window's agent could end up with the other's model.
        return putPreset(presets, mergeFields(toPreset(first), stored, preset, [['adapterId', 'options']]))
      })
      return true
    } catch (err) {
      // Something thrown that is no `Error`, or an error with an empty message, gets the general
      // text.
      setFailure((err instanceof Error && err.message) || t('settings.agentPresets.saveFailed'))
      return false
    } finally {
      // Closes the confirmation after success and failure alike, so that a failure message in the
      // form is not covered. The early return that opens the dialog lies before the `try`, so it
      // is not undone here.
      setDialog(null)
    }
  }
  // Shared by the form, which passes `false`, and the confirmation, which passes `true`. The
  // editor is left only if the save succeeded.
  const submit = (isConfirmed: boolean) =>
    logFailure(
      'saving a preset',
      save({ isConfirmed }).then((isSaved) => isSaved && finish()),
    )
  async function remove() {
    try {
      // An id that is no longer in the list is simply not found, so removing a preset twice does
      // no harm.
      await store((presets) => presets.filter((preset) => preset.id !== before?.id))
      finish()
    } catch (err) {
      // On failure only the dialog goes away. The form keeps its edits and the toast carries the
      // cause.
      setDialog(null)
      toast.error({ title: t('settings.agentPresets.removeFailed', { name }), cause: err })
    }
  }
  // Joined by the rules of the chosen language, actions first. Without any users the text is
  // empty, and the dialog for removing then shows no description.
  const usersText = new Intl.ListFormat(t.locale).format([...users.actions, ...users.automations])
  // The save handed to the page counts as confirmed, so it never stops to open the dialog about
  // automations. Submitting the form does not and may ask first.
  return (
    <Subpage
      title={before?.name ?? t('settings.agentPresets.add')}
      ancestors={[{ label: t('settings.page.agents'), onSelect: onClose }]}
      dirty={isEdited && !isFinished}
      save={() => save({ isConfirmed: true })}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault()
          submit(false)
        }}
      >
        <Field
          label={t('composer.settings.preset.name')}
          htmlFor={`${id}-name`}
          message={isTried && nameError ? { tone: 'error', text: nameError, focus: true } : null}
        >
          <Input id={`${id}-name`} size="md" value={name} onChange={(event) => change({ name: event.target.value })} />
        </Field>
        <Field
          label={t('composer.settings.agent')}
          htmlFor={`${id}-agent`}
          message={isTried && agentError ? { tone: 'error', text: agentError } : null}
          aside={
            // What nobody has picked follows the agent's own defaults.
            toSelectionOverrides(agent) && (
              <Button
                variant="ghost"
                size="sm"
                aria-label={t('settings.agentPresets.resetFieldNamed', { field: t('composer.settings.title') })}
                onClick={() => change({ agent: { ...noLaunchOverrides, adapterIdOverride: adapterId } })}
              >
                {t('settings.agentPresets.resetField')}
              </Button>
            )
          }
        >
          <div id={`${id}-agent`} role="group" aria-label={t('composer.settings.agent')} className={styles.choices}>
            <LaunchAgentSettings
              hidesPresets
              value={agent}
              strategy={undefined}
              onStrategyChange={null}
              worktreePath={undefined}
              repoId={null}
              onChange={(value) => change({ agent: value })}
              onCorrect={(value) => correct({ agent: value })}
            />
          </div>
        </Field>
        {failure && (
          <p role="alert" className={styles.error}>
            {failure}
          </p>
        )}
        <div className={styles.actions}>
          <Button type="submit" variant="primary" loading={isPending}>
            {t('settings.unsaved.save')}
          </Button>
          {before && (
            <Button variant="destructive-ghost" className={styles.remove} onClick={() => setDialog('remove')}>
              {t('settings.agentPresets.remove')}
            </Button>
          )}
        </div>
      </form>
      <ConfirmDialog
        open={dialog === 'use'}
        pending={isPending}
        title={t('settings.agentPresets.inUseTitle', { name })}
        description={t('settings.agentPresets.inUseBody', { names: usersText })}
        confirmLabel={t('settings.unsaved.save')}
        onConfirm={() => submit(true)}
        onClose={() => setDialog(null)}
      />
      <ConfirmDialog
        open={dialog === 'remove'}
        destructive
        pending={isPending}
        title={t('settings.agentPresets.removeTitle', { name: before?.name ?? '' })}
        description={usersText && t('settings.agentPresets.removeInUse', { names: usersText })}
        confirmLabel={t('settings.agentPresets.remove')}
        onConfirm={() => void remove()}
        onClose={() => setDialog(null)}
      />
    </Subpage>
  )
}

/** The names of the actions and automations that start agents with the preset. */
function usePresetUsers(presetId: string | undefined): { actions: string[]; automations: string[] } {
  const t = useTranslation()
  const { value } = useAppSetting(actionsSettingKey)
  const { data: triggers = [] } = useAiTriggers()
  // Works for actions and automations alike, because it looks only at `agentConfig`, whose shape
  // is unknown until it is parsed.
  const usesPreset = ({ agentConfig }: { agentConfig?: unknown }) => {
    const selection = parseAgentSelection(agentConfig)
    // A preset that is not stored yet has no id, and the first check makes sure that nothing
    // counts as its user. A selection that names an agent directly is no preset selection and does
    // not match either.
    return presetId !== undefined && isPresetSelection(selection) && selection.presetId === presetId
  }
  // Actions are filtered before they are reduced to titles, because the title alone no longer
  // tells which preset they use.
  return {
    actions: listNamedActions(value, t)
      .filter(usesPreset)
      .map(({ title }) => title),
    automations: triggers.filter(usesPreset).map(automationName),
  }
}
