import { useId, useState } from 'react'
import { agentPresetsKey, parseAgentPresets } from '#common/agents/selection/launch-options.ts'
import { isBuiltInActionId } from '#contract/prompts/actions.ts'
import type { ActionTarget, PromptPreset } from '#contract/prompts/presets.ts'
import { LaunchAgentSettings } from '#ui/agents/settings/launch-agent-settings.tsx'
import { agentConfigOf, overridesOfAgentConfig } from '#ui/automations/editor/agent-choice.ts'
import { Checkbox } from '#ui/components/inputs/checkbox.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input, TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { mergeEdits } from '#ui/foundation/drafts/merge-texts.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { storedActionTitle } from '#ui/foundation/settings/named-actions.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Subpage } from '../frame/subpage.tsx'
import { useFinish } from '../frame/use-finish.ts'
import styles from './actions.module.css'
import { isSameAgentChoice } from './same-agent-choice.ts'
import { useActionChange } from './use-action-change.ts'

const allTargets: readonly ActionTarget[] = ['task', 'issue', 'pr']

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
  const [before] = useState<Omit<PromptPreset, 'id'>>(
    () => action ?? { title: '', content: '', targets: allTargets, agentConfig: {} },
  )
  const [title, setTitle] = useState(before.title)
  const [content, setContent] = useState(before.content)
  const [targets, setTargets] = useState(before.targets)
  const [agentConfig, setAgentConfig] = useState(before.agentConfig)
  /** Else it was at most corrected to what the agent still offers. */
  const [isAgentPicked, setAgentPicked] = useState(false)
  const [isTried, setTried] = useState(false)
  const [isAsking, setAsking] = useState(false)
  const [isFinished, finish] = useFinish(onClose)
  const { isPending, mutateAsync } = useActionChange()
  const { value: presets } = useAppSetting(agentPresetsKey)

  const isDirty =
    title !== before.title ||
    content !== before.content ||
    targets.join() !== before.targets.join() ||
    (isAgentPicked && !isSameAgentChoice(agentConfig, before.agentConfig))
  const titleError = title.trim() ? undefined : t('settings.actions.titleMissing')
  const contentError = content.trim() ? undefined : t('settings.actions.contentMissing')

  async function save(): Promise<boolean> {
    setTried(true)
    if (titleError || contentError || isPending) return false
    // What another window has saved meanwhile stays.
    const stored = action ?? before
    const named = title === before.title ? stored.title : title.trim()
    const edited = {
      id: actionId,
      title: storedActionTitle(actionId, named, t),
      content: mergeEdits(before.content, stored.content, content),
      targets: targets.join() === before.targets.join() ? stored.targets : targets,
      agentConfig,
    }
    // A toast has told why it has failed.
    return mutateAsync((app) => app.saveAction(edited)).then(
      () => true,
      () => false,
    )
  }
  const isBuiltIn = action !== undefined && isBuiltInActionId(action.id)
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
      dirty={isDirty && !isFinished}
      save={save}
    >
      <form
        className={styles.form}
        onSubmit={(event) => {
          event.preventDefault()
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
          <Input id={`${id}-title`} size="md" value={title} onChange={(event) => setTitle(event.target.value)} />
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
            onChange={(event) => setContent(event.target.value)}
          />
        </Field>
        <Field label={t('settings.actions.targets')}>
          <div role="group" aria-label={t('settings.actions.targets')} className={styles.targets}>
            {allTargets.map((target) => (
              <label key={target}>
                <Checkbox
                  checked={targets.includes(target)}
                  onCheckedChange={(checked) =>
                    setTargets(
                      allTargets.filter((each) => (each === target ? checked === true : targets.includes(each))),
                    )
                  }
                />
                {t(`settings.actions.target.${target}`)}
              </label>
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
              onChange={(value) => {
                setAgentPicked(true)
                setAgentConfig(agentConfigOf(value) as PromptPreset['agentConfig'])
              }}
              onCorrect={(value) => setAgentConfig(agentConfigOf(value) as PromptPreset['agentConfig'])}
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
