import { useMemo } from 'react'
import { actionsSettingKey } from '#contract/prompts/actions.ts'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { sendKeys } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { useAppSetting, useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { listNamedActions } from '#ui/foundation/settings/named-actions.ts'
import { preferredActionKeys, sortActions } from '#ui/work/items/preferred-actions.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'

/** The entry that was chosen in the send menu. */
export type SendAction = { kind: 'send' } | { kind: 'sendAfterTurn' } | { kind: 'action'; action: PromptPreset }

export interface SendVerb {
  action: SendAction
  label: PlainMessageKey
  /** The command with the same effect, whose keys the menu shows. */
  shortcut?: string
}

const sendNow: SendVerb = { action: { kind: 'send' }, label: 'composer.send.now' }
const steeringVerbs: readonly SendVerb[] = [
  { ...sendNow, label: 'composer.send.nowSteering' },
  { action: { kind: 'sendAfterTurn' }, label: 'composer.send.afterTurn', shortcut: 'chat-send-after-turn' },
]
const plainVerbs: readonly SendVerb[] = [sendNow]

export interface SessionComposerActionsOptions<Options> {
  taskId: string | undefined
  readText: () => string
  /** `action` is the saved prompt that was chosen instead of a plain send. */
  send: (text: string, options?: Options, action?: PromptPreset) => void
  sendAfterTurn?: ((text: string, options?: Options) => void) | undefined
  /** The agent takes prompts while its turn runs. */
  steering?: boolean
}

/** The entries of the send menu, and what each of them does with the text. */
export function useSessionComposerActions<Options = undefined>({
  taskId,
  readText,
  send,
  sendAfterTurn,
  steering = false,
}: SessionComposerActionsOptions<Options>) {
  const t = useTranslation()
  const latest = useLatest({ send, sendAfterTurn })
  const sendShortcut = useSendShortcut()
  const { value: stored } = useAppSetting(actionsSettingKey)
  const { value: preferred } = useAppSetting(preferredActionKeys.task)
  const { data: task } = useTask(taskId)
  const hasIssue = Boolean(task?.issueLinks.length)
  const hasPullRequest = Boolean(task?.prLinks.length)
  const actions = useMemo(() => {
    const has = { task: taskId !== undefined, issue: hasIssue, pr: hasPullRequest }
    const offered = listNamedActions(stored, t).filter(({ targets }) => targets.some((target) => has[target]))
    return sortActions(offered, 'task', preferred)
  }, [stored, t, preferred, taskId, hasIssue, hasPullRequest])
  return {
    actions,
    verbs: steering && sendAfterTurn ? steeringVerbs : plainVerbs,
    primary: sendNow.action,
    onSend: (chosen: SendAction, options?: Options): void => {
      const text = readText().trim()
      // A dictation sends only once its words are written, and the ways to send may have changed by then.
      const { send, sendAfterTurn } = latest.current
      if (chosen.kind === 'sendAfterTurn' && sendAfterTurn) sendAfterTurn(text, options)
      else if (chosen.kind === 'action') send(composeActionPrompt(chosen.action, text), options, chosen.action)
      else send(text, options)
    },
    sendShortcut,
    steering,
  }
}

const composeActionPrompt = ({ content }: PromptPreset, text: string) =>
  text === '' ? content : `${content}\n\n${text}`

/** The keys that send a prompt, by the person's setting. */
export function useSendShortcut(): 'Enter' | 'Mod+Enter' {
  const { key } = settings['composer.send-key']
  const [sendKey] = useChoiceSetting(key, sendKeys, 'enter')
  return sendKey === 'enter' ? 'Enter' : 'Mod+Enter'
}
