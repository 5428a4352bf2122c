import { useMemo } from 'react'
import { actionsSettingKey } from '#contract/prompts/actions.ts'
import type { ActionTarget, PromptPreset } from '#contract/prompts/presets.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { sendKeys } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { useAppSetting, useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { listNamedActions } from '#ui/foundation/settings/named-actions.ts'
import { preferredActionKeys, sortActions } from '#ui/tasks/actions/preferred-actions.ts'

/** What somebody chose in the send menu. */
export type SendAction = { kind: 'send' } | { kind: 'sendAfterTurn' } | { kind: 'action'; action: PromptPreset }

export interface SendVerb {
  action: SendAction
  label: PlainMessageKey
  /** The command whose keys do the same. */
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
  /** The kinds of what the task is linked with. */
  resourceKinds?: readonly Exclude<ActionTarget, 'task'>[]
  readText: () => string
  send: (text: string, options?: Options) => void
  sendAfterTurn?: ((text: string, options?: Options) => void) | undefined
  /** The agent takes prompts into its running turn. */
  steering?: boolean
}

/** What the send menu offers, and what it does with the text. */
export function useSessionComposerActions<Options = undefined>({
  taskId,
  resourceKinds = noKinds,
  readText,
  send,
  sendAfterTurn,
  steering = false,
}: SessionComposerActionsOptions<Options>) {
  const t = useTranslation()
  const sendShortcut = useSendShortcut()
  const { value: stored } = useAppSetting(actionsSettingKey)
  const { value: preferred } = useAppSetting(preferredActionKeys.task)
  const actions = useMemo(
    () => sortActions(findQuickActions(stored, t, taskId ? ['task', ...resourceKinds] : []), 'task', preferred),
    [stored, t, preferred, taskId, resourceKinds],
  )
  return {
    actions,
    verbs: steering && sendAfterTurn ? steeringVerbs : plainVerbs,
    primary: sendNow.action,
    onSend(chosen: SendAction, options?: Options) {
      const text = readText().trim()
      if (chosen.kind === 'sendAfterTurn' && sendAfterTurn) sendAfterTurn(text, options)
      else send(chosen.kind === 'action' ? composeActionPrompt(chosen.action, text) : text, options)
    },
    sendShortcut,
    steering,
  }
}

const noKinds: readonly never[] = []

/** As the person has changed and added them. */
const findQuickActions = (stored: unknown, t: Translator, kinds: readonly ActionTarget[]): readonly PromptPreset[] =>
  listNamedActions(stored, t).filter(({ targets }) => targets.some((target) => kinds.includes(target)))

const composeActionPrompt = ({ content }: PromptPreset, text: string) =>
  text === '' ? content : `${content}\n\n${text}`

/** The keys that send a prompt, as this person has chosen them. */
export function useSendShortcut(): 'Enter' | 'Mod+Enter' {
  const { key } = settings['composer.send-key']
  const [sendKey] = useChoiceSetting(key, sendKeys, 'enter')
  return sendKey === 'enter' ? 'Enter' : 'Mod+Enter'
}
