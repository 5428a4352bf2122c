/** The icons of notices. Each is a picture in `notification-icons` of the pages. */
export const pushIcons = ['check', 'question', 'shield', 'shield-alert', 'plan', 'cross', 'key', 'prompt'] as const
export type PushIcon = (typeof pushIcons)[number]
export type PushAction = 'approve' | 'deny'

export interface PushTarget {
  url: string
  /** The origin that `url` belongs to. */
  appOrigin: string
  fallbackUrlWhenOriginMoved?: string
}

/** What a device shows after one of the buttons was pressed. */
export type PushAnswerText = Record<'approved' | 'denied' | 'alreadyDecided' | 'failed', string>

export interface ShowPushMessage {
  v: 1
  kind: 'show'
  /** A newer notice with the same tag replaces the older. */
  tag: string
  title: string
  body: string
  target: PushTarget
  icon?: PushIcon
  silent?: boolean
  /** The notice is shown also while the page is on screen. */
  showWhileOpen?: boolean
  answerKey?: string
  answerText?: PushAnswerText
  actions?: { action: PushAction; title: string }[]
  /** Milliseconds. */
  at?: number
  badge?: number
}

export interface WithdrawPushMessage {
  v: 1
  kind: 'withdraw'
  tag: string
  badge?: number
  /** A quiet notice that stays in place of the withdrawn one. */
  replacement?: { title: string; body: string }
}

/** What the service worker of a served page reads. */
export type WebPushMessage = ShowPushMessage | WithdrawPushMessage

/** A browser's subscription, in the form of its `toJSON`. */
export interface WebPushSubscription {
  endpoint: string
  keys: { p256dh: string; auth: string }
}

export type PushAnswerOutcome = 'answered' | 'already-decided' | 'expired' | 'refused' | 'failed'
export type TestPushResult = 'sent' | 'failed' | 'no-subscription'
