/*
 * Brings notices to subscribed devices: what the schedule shows or withdraws becomes one message
 * per device, which goes to the sender. The notifier moves from 'new' to 'started' to 'stopped'
 * and doesn't go back. `words` is shared by nearly everything here and must be loaded before a
 * device can be listed, which `start` and `subscribe` see to. Button answers return through
 * `answer`, with keys that were minted for each device when its notice was shown.
 */
import type { TunnelState, UnpairReason } from '#common/remote-access/tunnel.ts'
import type {
  PushAction,
  PushAnswerOutcome,
  ShowPushMessage,
  WebPushSubscription,
} from '#common/remote-access/web-push.ts'
import { sequentialize } from '#common/async/sequentialize.ts'
import { resolveNotificationPreferences } from '#common/settings/notification-preferences.ts'
import { loadLocale, readLocaleTag } from '#contract/messages/locales.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { desktopNotificationsKey, type NotificationKind } from '#contract/settings/notifications.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { listen } from '#backend/foundation/events/listen.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { ShownNotice } from '#backend/storage/tables/push-subscriptions.ts'
import { createPushActionTokens } from './action-tokens.ts'
import { taskDeepLink } from './deep-links.ts'
import { buttonsOf, targetOf, unpairedDeviceNotice, withdrawalOf, type PushDevice } from './device-messages.ts'
import { createNotices, type NoticeSources } from './follow-notices.ts'
import { createNoticeSchedule, type PushNotice } from './notice-schedule.ts'
import { createNoticeWords, type NoticeWords, type WordsFor } from './notice-words.ts'
import { createPushAnswers } from './push-answers.ts'
import { createPushSender, plainDelivery, urgentDelivery } from './push-sender.ts'

/**
 * Sends notices about what waits for the person to browsers and phones that have subscribed. Each device is a remote
 * session.
 */
export interface PushNotifier {
  /** Starts sending once `ready` has settled, even if it failed. */
  start(ready: Promise<unknown>): Promise<void>
  /**
   * Final: a later `start` does nothing, and one that is still loading gives up.
   */
  stop(): void
  getConfig(): { vapidPublicKeyBase64Url: string }
  subscribe(sessionId: string, subscription: WebPushSubscription, pageOrigin: string | null): Promise<boolean>
  unsubscribe(sessionId: string, endpoint: string): boolean
  hasSubscription(sessionId: string): boolean
  sendTest(sessionId: string): Promise<'sent' | 'failed' | 'no-subscription'>
  answer(key: string, action: PushAction): Promise<PushAnswerOutcome>
  /** Ends the subscriptions at once, and then tells the devices why. To be called before their sessions are revoked. */
  unpair(reason: UnpairReason, isMeant: (device: PushDevice) => boolean): Promise<void>
}

export interface PushNotifierOptions extends NoticeSources {
  db: AppDatabase
  fetch: Fetch
  agent: Pick<AgentSessionManager, 'listSessions' | 'findSessionRecord' | 'answerPermission'>
  approvals: Pick<ApprovalQueue, 'listPending' | 'resolve'>
  getTunnelState: () => TunnelState
  isDesktopAttended: () => boolean
}

/**
 * Finished work is sent at normal urgency and kept for 4 hours. Whatever waits for the person is
 * urgent and kept for 24.
 */
const deliveryOf = ({ kind }: ShownNotice) =>
  kind === 'done' || kind === 'program-done' ? plainDelivery : urgentDelivery

const expiredEveryMs = 60 * 60_000

export function createPushNotifier(options: PushNotifierOptions): PushNotifier {
  const { db, events, logger, fetch, agent, approvals, getTunnelState, isDesktopAttended } = options
  const sender = createPushSender({ db, fetch, logger })
  const tokens = createPushActionTokens(db)
  // Read anew on each call, with the present time, so that a device whose session has just expired
  // drops out without any event.
  const listDevices = () => db.listPushSubscriptions(new Date().toISOString())
  const findDevice = (id: string) => listDevices().find(({ sessionId }) => sessionId === id)
  let phase: 'new' | 'started' | 'stopped' = 'new'
  let stopFollowing: (() => void) | undefined
  /** The texts of notices, which are loaded only when a device has subscribed. */
  let words: NoticeWords | undefined

  async function loadWords(): Promise<Translator> {
    const tag = readLocaleTag(db.getSetting('locale'))
    // Cheap to call again: the texts are loaded only if there are none yet or the language has
    // changed.
    if (words?.t.locale === tag) return words.t
    const [{ createTranslator }, locale] = await Promise.all([
      import('#contract/messages/translator.ts'),
      loadLocale(tag),
    ])
    words = createNoticeWords(db, createTranslator(locale))
    return words.t
  }

  /**
   * Whether the person wants a kind of notice on devices. A device that subscribes wants all kinds, so only settings
   * for single kinds count here.
   */
  function isSwitchedOn(category: NotificationKind): boolean {
    // A kind counts as switched off only if the stored text is exactly 'false'.
    const switches = db.getSettingsByPrefix('notifications.').map(({ key, value }) => [key, value !== 'false'] as const)
    // The general desktop switch is overridden last, so switching off desktop notices as a whole
    // doesn't silence the phones.
    const stored = { ...Object.fromEntries(switches), [desktopNotificationsKey]: true }
    return resolveNotificationPreferences(stored, true)[category].desktop
  }

  // Answering undefined here is what keeps a notice from being raised, so without devices, or
  // before the start, no texts are written.
  const wordsFor: WordsFor = (category) =>
    words && phase === 'started' && listDevices().length > 0 && isSwitchedOn(category) ? words : undefined

  /**
   * Tells devices whose session has expired. A phone on which notices are only read would otherwise fall silent, and
   * its person would think that nothing is waiting.
   */
  const tellExpired = sequentialize(async () => {
    // Once stopped, the database is left alone, as it may be closed by then.
    const expired = phase === 'stopped' ? [] : db.listExpiredPushSubscriptions(new Date().toISOString())
    if (expired.length === 0) return
    const t = await loadWords()
    for (const device of expired) {
      const { sessionId, endpoint, role, pageOrigin } = device
      // Where the person can pair again: a 'client' device came through the tunnel, others through
      // the page on which they subscribed.
      const place = role === 'client' ? getTunnelState() : { url: pageOrigin ?? undefined }
      const message = unpairedDeviceNotice('unused', place, t)
      const isTold = message && (await sender.send(device, message, plainDelivery))
      // Deleted only after the push service has accepted the message, so each device is told once,
      // and a failed attempt is repeated at the next look. The phase is checked again because the
      // notifier may have stopped during the sending.
      if (isTold && phase !== 'stopped') db.deletePushSubscription(sessionId, endpoint)
    }
  })

  function follow() {
    // Both functions use `notices`, which is created further down. That works because the schedule
    // calls its outlet only when a notice is raised or withdrawn, not while it is being created.
    const show = (notice: PushNotice, at: number) => {
      const { key: tag, title, body, icon, answer } = notice
      const silent = db.getSettingParsed('notifications.sound') === false
      for (const device of listDevices()) {
        const target = targetOf(taskDeepLink(notice.target), device, getTunnelState())
        // Each device gets a key of its own, so that an answer can be traced to the device and
        // ends with its session.
        const buttons = answer && {
          ...buttonsOf(answer, words!.t),
          answerKey: tokens.mint(answer.ref, device.sessionId),
        }
        const content = { tag, title, body, icon, target, silent, at, badge: notices.countWaiting(), ...buttons }
        void sender.send(device, { v: 1, kind: 'show', ...content }, deliveryOf(notice))
      }
    }
    const withdraw = async (notice: ShownNotice) => {
      const sent = listDevices().map((device) => {
        const message = { ...withdrawalOf(notice, device, words!.t), badge: notices.countWaiting() }
        // Keeps the storage time of the notice it removes, so it can still reach a device that was
        // off, but needn't wake anyone.
        return sender.send(device, message, { ...deliveryOf(notice), urgency: 'normal' })
      })
      // One failed device makes the schedule keep the notice and try again later. With no devices
      // at all this is true, and the stored notice is forgotten.
      return (await Promise.all(sent)).every(Boolean)
    }
    const schedule = createNoticeSchedule({ store: db, outlet: { show, withdraw }, isDesktopAttended, logger })
    const notices = createNotices({ ...options, schedule, wordsFor })
    const stopNotices = notices.follow()
    const lookForExpired = () =>
      void tellExpired().catch((err: unknown) => logger.warn('a device was not told that it has expired', { err }))
    // Texts that were never needed aren't loaded for a mere change of settings.
    const stopListening = listen(events, {
      'settings-changed': () => words && loadWords(),
      // Before, nobody knows where the device could be paired again.
      'tunnel-state-changed': lookForExpired,
    })
    lookForExpired()
    // Sessions expire by time alone, without an event, so they have to be looked for. The timer
    // doesn't keep the process alive.
    const timer = setInterval(lookForExpired, expiredEveryMs).unref()
    return () => {
      clearInterval(timer)
      stopListening()
      stopNotices()
    }
  }

  return {
    async start(ready) {
      await ready.catch(() => {})
      // Without devices the start stays light, and `subscribe` loads the texts later.
      if (phase === 'new' && listDevices().length > 0) await loadWords()
      // Checked again, since `stop` may have been called during either wait.
      if (phase !== 'new') return
      // Must be set before `follow`, which notes the present state at once: in any other phase
      // `wordsFor` has no texts, and those notices would be lost.
      phase = 'started'
      stopFollowing = follow()
    },
    stop() {
      phase = 'stopped'
      stopFollowing?.()
    },
    getConfig: () => ({ vapidPublicKeyBase64Url: sender.publicKey() }),
    async subscribe(sessionId, { endpoint, keys }, pageOrigin) {
      // Comes before saving, because a saved device can be sent to at once, and that needs the
      // texts.
      await loadWords()
      db.savePushSubscription({ sessionId, endpoint, publicKey: keys.p256dh, authSecret: keys.auth, pageOrigin })
      return true
    },
    unsubscribe: (sessionId, endpoint) => db.deletePushSubscription(sessionId, endpoint),
    hasSubscription: (sessionId) => findDevice(sessionId) !== undefined,
    // Goes straight to the sender, past the schedule and the switches for single kinds, so it
    // arrives even if those are off or somebody sits at the desktop. It is dropped after 60
    // seconds, when nobody is watching for it any more.
    async sendTest(sessionId) {
      const device = findDevice(sessionId)
      if (!device) return 'no-subscription'
      const t = await loadWords()
      const message: ShowPushMessage = {
        v: 1,
        kind: 'show',
        tag: 'orvane-test',
        title: t('notification.push.test.title'),
        body: t('notification.push.test.body'),
        icon: 'check',
        target: targetOf('/', device, getTunnelState()),
        showWhileOpen: true,
      }
      return (await sender.send(device, message, { urgency: 'high', ttlSeconds: 60 })) ? 'sent' : 'failed'
    },
    answer: createPushAnswers({ db, tokens, agent, approvals, logger }),
    async unpair(reason, isMeant) {
      // The records are kept in hand because they are still needed for sending after their rows
      // are gone.
      const [devices, tunnel] = [listDevices().filter(isMeant), getTunnelState()]
      // Done before anything is awaited, so no other notice can slip out to these devices in the
      // meantime.
      for (const { sessionId, endpoint } of devices) db.deletePushSubscription(sessionId, endpoint)
      const message = devices.length > 0 && unpairedDeviceNotice(reason, tunnel, await loadWords())
      if (message) await Promise.all(devices.map((device) => sender.send(device, message, plainDelivery)))
    },
  }
}
