/*
 * Builds the parts of push messages that depend on the device or the tunnel: the address to open,
 * the translated buttons, the withdrawal of a shown notice and the notice that a device was
 * unpaired. The functions keep no state and send nothing; they work from the records and the
 * translator they are given.
 */
import type { TunnelState, UnpairReason } from '#common/remote-access/tunnel.ts'
import type { PushTarget, ShowPushMessage, WithdrawPushMessage } from '#common/remote-access/web-push.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { PushSubscriptionRecord, ShownNotice } from '#backend/storage/tables/push-subscriptions.ts'
import type { AnswerOffer } from './notice-schedule.ts'

export type PushDevice = PushSubscriptionRecord & { role: string }

/**
 * The address that a notice opens. A paired device uses the present address of the tunnel; any other browser uses the
 * one where it subscribed.
 */
export function targetOf(path: string, { role, pageOrigin }: PushDevice, { url, shareUrl }: TunnelState): PushTarget {
  // A paired device also ends up here while the tunnel has no address. Without a `pageOrigin` the
  // path stays relative and the origin is empty.
  if (role !== 'client' || !url) return { url: `${pageOrigin ?? ''}${path}`, appOrigin: pageOrigin ?? '' }
  return { url: `${url}${path}`, appOrigin: url, fallbackUrlWhenOriginMoved: shareUrl }
}

/**
 * The texts for all four outcomes are sent along, since the outcome is not known until a button is
 * pressed.
 */
export function buttonsOf({ actions }: AnswerOffer, t: Translator): Pick<ShowPushMessage, 'actions' | 'answerText'> {
  return {
    actions: actions.map((action) => ({ action, title: t(action === 'approve' ? 'permission.allow' : 'common.deny') })),
    answerText: {
      approved: t('notification.push.answer.approved'),
      denied: t('notification.push.answer.denied'),
      alreadyDecided: t('notification.push.answer.alreadyDecided'),
      failed: t('notification.push.answer.failed'),
    },
  }
}

export function withdrawalOf(
  { key, title }: ShownNotice,
  { endpoint }: PushDevice,
  t: Translator,
): WithdrawPushMessage {
  // Safari ends a subscription whose messages show nothing.
  const mustShow = new URL(endpoint).hostname.endsWith('.push.apple.com')
  // Included only when `mustShow` is true; other devices get just the tag of the notice to remove.
  // It keeps the title of the notice it replaces.
  const replacement = { title, body: t('notification.push.withdrawn') }
  return { v: 1, kind: 'withdraw', tag: key, ...(mustShow && { replacement }) }
}

const unpairedTexts = {
  'device-removed': 'notification.push.unpaired.deviceRemoved',
  'remote-access-off': 'notification.push.unpaired.remoteAccessOff',
  unused: 'notification.push.unpaired.unused',
} as const satisfies Record<UnpairReason, string>

export function unpairedDeviceNotice(
  reason: UnpairReason,
  { url, shareUrl }: Pick<TunnelState, 'url' | 'shareUrl'>,
  t: Translator,
): ShowPushMessage | undefined {
  // Prefers the share address, except when remote access was turned off. The tunnel address is
  // used otherwise and gets a closing slash. If that is missing too, there is nothing to open and
  // no notice is made.
  const address = reason !== 'remote-access-off' && shareUrl ? shareUrl : url && `${url}/`
  if (!address) return undefined
  // The origin is derived from the chosen address, so a path in the share address does not become
  // part of `appOrigin`.
  return {
    v: 1,
    kind: 'show',
    tag: 'orvane-unpaired',
    title: t('notification.push.unpaired.title'),
    body: t(unpairedTexts[reason]),
    target: { url: address, appOrigin: new URL(address).origin },
    badge: 0,
  }
}
