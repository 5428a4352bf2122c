/*
 * Shows the form that adds or edits one action and saves, deletes or restores it. Edits live in
 * the useEdits form until save() checks them, merges them with the action as it is stored by then
 * and hands the result to the back end through useActionChange. The submit handler closes the
 * editor after a successful save, while Subpage gets the bare save() and the dirty flag for
 * leaving with unsaved edits. Deleting and restoring share one path, takeBack, which the confirm
 * dialog starts. A failed change leaves the editor open with its edits.
 */
import { useId, useState } from 'react'
import { parseAgentSelection } from '#common/agents/selection/agent-selection.ts'
import { agentPresetsKey, parseAgentPresets } from '#common/agents/selection/launch-options.ts'
import { isBuiltInActionId } from '#contract/prompts/actions.ts'
import type { ActionTarget, PromptPreset } from '#contract/prompts/presets.ts'
import { LaunchAgentSettings } from '#ui/agents/settings/launch-agent-settings.tsx'
import { agentConfigOf, overridesOfAgentConfig } from '#ui/session/data/agent-config.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { mergeFields } from '#ui/foundation/drafts/merge-fields.ts'
import { mergeEdits } from '#ui/foundation/drafts/merge-texts.ts'
import { useEdits } from '#ui/foundation/helpers/use-edits.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { storedActionTitle } from '#ui/foundation/settings/named-actions.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Subpage } from '#ui/components/settings/subpage.tsx'
import { useFinish } from '../frame/use-finish.ts'
import styles from './actions.module.css'
import { useActionChange } from './use-action-change.ts'

/**
 * The order here is also the order in which targets are stored, as the checkboxes filter this list
 * instead of appending. Ticking `issue` when `task` and `pr` are set gives task, issue, pr,
 * whatever the order of the clicks.
 */
const allTargets: readonly ActionTarget[] = ['task', 'issue', 'pr']
/**
 * A new action starts with all targets ticked. Its empty title and content can't be saved as they
 * are, since save() refuses blank texts.
 */
const newAction = { title: '', content: '', targets: allTargets, agentConfig: {} }

interface ActionEditorProps {
  /** Undefined for one that is to be added. */
  action: PromptPreset | undefined
  /** A built-in one differs from its default. */
  isChanged: boolean
  onClose: () => void
}

export function ActionEditor({ action, isChanged, onClose }: ActionEditorProps) {
  const t = useTranslation()
  const id = useId()
  /** One id for all tries: a save may have succeeded though its answer was lost. */
  const [actionId] = useState(() => action?.id ?? crypto.randomUUID())
  // The starting values are copied field by field, so the id comes from actionId even for a new
  // action, which has none of its own. The agent choice goes through parseAgentSelection first and
  // is spread into a plain object, the same shape that the agent field writes back on a change.
  const { first, form, isEdited, change, correct } = useEdits<PromptPreset>(() => {
    const { title, content, targets, agentConfig } = action ?? newAction
    return { id: actionId, title, content, targets, agentConfig: { ...parseAgentSelection(agentConfig) } }
  })
  const { title, content, targets, agentConfig } = form
  // Errors stay hidden until the first try to save, so that an empty new form doesn't open in red.
  // If both texts are missing then, the title's message asks for the focus and the content's
  // doesn't.
  const [isTried, setTried] = useState(false)
  const [isAsking, setAsking] = useState(false)
  // Once finished, the page no longer counts as dirty, although the form still differs from its
  // starting values. Without this, closing after a successful save would still look like leaving
  // unsaved edits.
  const [isFinished, finish] = useFinish(onClose)
  // Saving and taking back run through this one mutation, so isPending covers both: no save starts
  // while a deletion is under way, and the dialog shows as pending during a save.
  const { isPending, mutateAsync } = useActionChange()
  const { value: presets } = useAppSetting(agentPresetsKey)

  // Trimming here is for the check alone; the field keeps the spaces as they are typed. A title of
  // two spaces counts as missing, while " Fix " passes and is cut to "Fix" in save().
  const titleError = title.trim() ? undefined : t('settings.actions.titleMissing')
  const contentError = content.trim() ? undefined : t('settings.actions.contentMissing')

  // Tells by its result whether the action is stored and doesn't reject when the back end refuses.
  // False means that a text is missing, another change is still running or the request has failed.
  async function save(): Promise<boolean> {
    setTried(true)
    if (titleError || contentError || isPending) return false
    // The action prop follows the settings while the editor is open, so it can be newer than the
    // values the form began with. It is undefined for a new action, and also once the action has
    // gone from the list; then the starting values take its place.
    const stored = action ?? first
    // The merge needs three versions: where the form began, what is stored now and what the form
    // holds. Passing just the form would write back old values over fields that another window has
    // changed meanwhile.
    const merged = mergeFields(first, stored, form)
    // Title and content replace their merged fields. The title is trimmed and passed through
    // storedActionTitle, and the content is merged as a text of its own from the same three
    // versions, without trimming.
    const edited = {
      ...merged,
      title: storedActionTitle(actionId, merged.title.trim(), t),
      content: mergeEdits(first.content, stored.content, content),
    }
    // A toast has told why it has failed.
    return mutateAsync((app) => app.saveAction(edited)).then(
      () => true,
      () => false,
    )
  }
  // Decides between restoring and deleting in the button, the dialog and the request alike. It is
  // false for a new action, but then there is no button to open the dialog.
  const isBuiltIn = action !== undefined && isBuiltInActionId(action.id)
  // Success finishes the editor, while failure closes just the dialog, so the form and its edits
  // remain. Both handlers go into the same then(), so an error thrown by finish isn't taken for a
  // failed request but reaches logFailure.
  const takeBack = () =>
    logFailure(
      'changing an action',
      mutateAsync((app) => app.mutateActions({ kind: isBuiltIn ? 'restore-default' : 'delete', actionId })).then(
        finish,
        () => setAsking(false),
      ),
    )
  return (
    <Subpage
      title={action?.title ?? t('settings.actions.add')}
      ancestors={[{ label: t('settings.page.actions'), onSelect: onClose }]}
      dirty={isEdited && !isFinished}
      save={save}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew, losing
          // the edits.
          event.preventDefault()
          // finish() runs only when save() gives true. After false the editor stays open, with its
          // field errors or the toast to explain why.
          logFailure(
            'saving an action',
            save().then((isSaved) => isSaved && finish()),
          )
        }}
      >
        <Field
          label={t('settings.actions.title')}
          htmlFor={`${id}-title`}
          message={isTried && titleError ? { tone: 'error', text: titleError, focus: true } : null}
        >
          <Input
            id={`${id}-title`}
            size="md"
            value={title}
            onChange={(event) => change({ title: event.target.value })}
          />
        </Field>
        <Field
          label={t('settings.actions.content')}
          htmlFor={`${id}-content`}
          help={t('settings.actions.contentHelp')}
          message={isTried && contentError ? { tone: 'error', text: contentError, focus: !titleError } : null}
        >
          <TextArea
            id={`${id}-content`}
            size="md"
            rows={10}
            value={content}
            onChange={(event) => change({ content: event.target.value })}
          />
        </Field>
        <Field label={t('settings.actions.targets')}>
          <div role="group" aria-label={t('settings.actions.targets')} className={styles.targets}>
            {allTargets.map((target) => (
              <LabelledCheckbox
                key={target}
                checked={targets.includes(target)}
                onCheckedChange={(checked) =>
                  change({
                    targets: allTargets.filter((each) => (each === target ? checked : targets.includes(each))),
                  })
                }
                label={t(`settings.actions.target.${target}`)}
              />
            ))}
          </div>
        </Field>
        <Field label={t('composer.settings.agent')} help={t('settings.actions.agentHelp')}>
          <div role="group" aria-label={t('composer.settings.agent')} className={styles.agent}>
            <LaunchAgentSettings
              value={overridesOfAgentConfig(agentConfig, parseAgentPresets(presets))}
              strategy="acp"
              onStrategyChange={null}
              worktreePath={undefined}
              repoId={null}
              inherit={{
                label: t('settings.actions.anyAgent'),
                description: t('automations.editor.agent.inheritHelp'),
              }}
              onChange={(value) => change({ agentConfig: { ...agentConfigOf(value) } })}
              onCorrect={(value) => correct({ agentConfig: { ...agentConfigOf(value) } })}
            />
          </div>
        </Field>
        <div className={styles.buttons}>
          <Button type="submit" variant="primary" loading={isPending}>
            {t('settings.unsaved.save')}
          </Button>
          {action && (!isBuiltIn || isChanged) && (
            <Button variant="destructive-ghost" className={styles.remove} onClick={() => setAsking(true)}>
              {t(isBuiltIn ? 'settings.actions.restore' : 'settings.actions.delete')}
            </Button>
          )}
        </div>
      </form>
      <ConfirmDialog
        open={isAsking}
        destructive
        pending={isPending}
        title={t(isBuiltIn ? 'settings.actions.restoreTitle' : 'settings.actions.deleteTitle', {
          name: action?.title ?? '',
        })}
        description={t(isBuiltIn ? 'settings.actions.restoreBody' : 'settings.actions.deleteBody')}
        confirmLabel={t(isBuiltIn ? 'settings.actions.restore' : 'settings.actions.delete')}
        onConfirm={takeBack}
        onClose={() => setAsking(false)}
      />
    </Subpage>
  )
}
