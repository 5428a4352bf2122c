import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { PushSupport } from './push-support.ts'

/** What a phone that shows Orvane could do for its person. */
export type PhoneCardState =
  | { kind: 'ready' | 'install-steps' | 'blocked' | 'failed' | 'install' }
  | { kind: 'on'; installable: boolean }

interface PhoneFacts {
  support: PushSupport
  /** Undefined while it isn't known. */
  isOn: boolean | undefined
  hasFailed: boolean
  /** The person has just turned notifications on. */
  isNew: boolean
  installable: boolean
}

/** Null when there is nothing to offer. */
export function phoneCardState({ support, isOn, hasFailed, isNew, installable }: PhoneFacts): PhoneCardState | null {
  if (support === 'install-steps' || support === 'blocked') return { kind: support }
  if (support === 'ready' && hasFailed) return { kind: 'failed' }
  if (support === 'ready' && isOn === false) return { kind: 'ready' }
  if (isOn && isNew) return { kind: 'on', installable }
  return installable ? { kind: 'install' } : null
}

const bodyKeys = {
  ready: 'phone.cards.notifications.body',
  'install-steps': 'phone.cards.notifications.iosBody',
  blocked: 'phone.cards.notifications.blocked',
  failed: 'phone.cards.notifications.failed',
  install: 'phone.cards.install.body',
} as const satisfies Record<string, PlainMessageKey>

export const phoneCardBodyKey = (state: PhoneCardState): PlainMessageKey =>
  state.kind === 'on'
    ? state.installable
      ? 'phone.cards.on.bodyInstall'
      : 'phone.cards.on.body'
    : bodyKeys[state.kind]
