/*
 * Shows an SSH prompt and hands the person's reply to the owner. The dialog stays mounted across
 * prompts and decides whether the next one may take the focus, while its form is mounted anew for
 * each prompt id. Title, text and field follow from the prompt's kind. The form keeps what is
 * typed and runs the countdown, which ends in `onExpired`. Typing and replies are both reported to
 * `useUnsentSecret`.
 */
import { useEffect, useId, useState, type FormEvent } from 'react'
import { checkSshReplyText, type SshPromptNotice, type SshPromptReply } from '#common/remote/ssh-prompt.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { LabelledCheckbox } from '#ui/components/inputs/labelled-checkbox.tsx'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { useUnsentSecret } from '#ui/components/primitives/dialog/unsent-secret.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { KeyPathLabel } from './key-path-label.tsx'
import styles from './prompts.module.css'

/** How long before the end the person is told that it is near. */
const lastCallMs = 30_000

/**
 * The keys are the problems that `checkSshReplyText` can return.
 */
const problems = {
  'too-long': 'remote.sshPrompt.tooLong',
  'line-break': 'remote.sshPrompt.lineBreak',
} as const satisfies Record<string, PlainMessageKey>

/**
 * The kind `other` has no entry, so the form gives it its label before it looks here.
 */
const labels = {
  password: 'remote.sshPrompt.passwordLabel',
  passphrase: 'remote.sshPrompt.passphraseLabel',
  otp: 'remote.sshPrompt.otpLabel',
  pin: 'remote.sshPrompt.pinLabel',
} as const satisfies Record<string, PlainMessageKey>

/** Asks the person what a host, or a key, asks while a connection is made. It stays open from one prompt to the next. */
export default function SshPromptDialog({ request, onReply, onExpired }: FlowProps['ssh-prompt']) {
  const prompt = request as SshPromptNotice
  const t = useTranslation()
  const { takesFocus, noteTyped, noteSent, layer } = useUnsentSecret()
  // Holds the focus decision for one prompt id. If `p1` was answered, `p2` takes the focus; if
  // `p1` was withdrawn, `p2` doesn't. The update happens during rendering, so React renders again
  // before the new form mounts, and the form gets the decision for its own prompt.
  const [shown, setShown] = useState({ id: prompt.id, takesFocus, isAnswered: false })
  // Whoever still types for a prompt that was withdrawn must not hand the rest of a password to the next host.
  if (shown.id !== prompt.id) setShown({ id: prompt.id, takesFocus: shown.isAnswered, isAnswered: false })
  // Every reply comes through here, also `cancel` and `skip-key`, as the next prompt takes the
  // focus only if `isAnswered` was set.
  const reply = (answer: SshPromptReply) => {
    noteSent()
    setShown({ ...shown, isAnswered: true })
    onReply(answer)
  }
  return (
    <Dialog open onOpenChange={(next) => !next && reply({ type: 'cancel' })}>
      <DialogContent showCloseButton={false} showsOverCovers className={styles.dialog} {...layer}>
        <DialogHeader>
          <DialogTitle>{titleOf(prompt, t)}</DialogTitle>
          <PromptBody prompt={prompt} />
        </DialogHeader>
        {/* What was typed for one prompt must not stand in the next. */}
        <PromptForm
          key={prompt.id}
          prompt={prompt}
          takesFocus={shown.takesFocus}
          onType={noteTyped}
          onReply={reply}
          onExpired={onExpired}
        />
      </DialogContent>
    </Dialog>
  )
}

/**
 * The titles for `otp`, `pin` and `passphrase` don't take the connection's name; the body gives it
 * for the first two.
 */
function titleOf({ kind, connectionName: name }: SshPromptNotice, t: Translator): string {
  if (kind === 'password') return t('remote.sshPrompt.passwordTitle', { name })
  if (kind === 'passphrase') return t('remote.sshPrompt.passphraseTitle')
  if (kind === 'otp') return t('remote.sshPrompt.otpTitle')
  return kind === 'pin' ? t('remote.sshPrompt.pinTitle') : t('remote.sshPrompt.otherTitle', { name })
}

function PromptBody({ prompt }: { prompt: SshPromptNotice }) {
  const t = useTranslation()
  const { kind, connectionName: name, keyPath, origin, account, text } = prompt
  // The prompt's own text is the only explanation for this kind, and without it the body stays
  // empty.
  if (kind === 'other') return text ? <DialogDescription>{text}</DialogDescription> : null
  if (kind === 'password') {
    // What a host asks by itself may name any account.
    if (origin !== 'ssh' || !account) return null
    // The user `ada` on the host `attic` shows as `ada@attic`.
    return (
      <DialogDescription>
        {t('remote.sshPrompt.account', { account: `${account.user}@${account.host}` })}
      </DialogDescription>
    )
  }
  // What passes this line is a passphrase, with or without a known key.
  if (kind !== 'passphrase') return <DialogDescription>{t('remote.sshPrompt.connecting', { name })}</DialogDescription>
  if (!keyPath) return <DialogDescription>{t('remote.sshPrompt.passphraseBodyNoKey')}</DialogDescription>
  // A path may hold anything, also what reads like a placeholder.
  const [before, after] = t('remote.sshPrompt.passphraseBody', { keyPath: '\u0001' }).split('\u0001')
  // The translated sentence is cut where the path belongs, so that the label can stand there as an
  // element. "Unlock {keyPath} first" would give "Unlock " and " first", in whatever order a
  // language needs.
  return (
    <DialogDescription>
      {before}
      <KeyPathLabel keyPath={keyPath} />
      {after}
    </DialogDescription>
  )
}

interface PromptFormProps {
  prompt: SshPromptNotice
  /**
   * Counts only when the input mounts, so a later change doesn't move the focus.
   */
  takesFocus: boolean
  /**
   * Gets the whole text after each change, and an empty string when the field is cleared.
   */
  onType: (value: string) => void
  onReply: (reply: SshPromptReply) => void
  onExpired: () => void
}

function PromptForm({ prompt, takesFocus, onType, onReply, onExpired }: PromptFormProps) {
  const t = useTranslation()
  const fieldId = useId()
  const { kind, canRemember, canSkipKey, wasRefused } = prompt
  const [value, setValue] = useState('')
  const [remember, setRemember] = useState(false)
  // Worked out from the text on each render, so it can't lag behind what is typed.
  const problem = checkSshReplyText(value)
  // A problem with the typed text comes before the note that the last reply was refused. That note
  // returns once the problem is gone.
  const message = problem ? problems[problem] : wasRefused && 'remote.sshPrompt.refused'
  const secondsLeft = useSecondsLeft(prompt.expiresAt, onExpired)

  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault()
    // Guards the sending itself, besides the disabled button. `remember` stays false where the
    // checkbox isn't offered.
    if (!problem) onReply({ type: 'submit', value, remember })
  }
  return (
    <form className={styles.form} onSubmit={submit}>
      <Field
        label={kind === 'other' ? t('remote.sshPrompt.otherLabel') : t(labels[kind])}
        htmlFor={fieldId}
        message={message ? { tone: 'error', text: t(message) } : null}
      >
        <Input
          id={fieldId}
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- the person is asked for nothing else
          autoFocus={takesFocus}
          type={kind === 'otp' ? 'text' : 'password'}
          inputMode={kind === 'otp' || kind === 'pin' ? 'numeric' : undefined}
          autoComplete={kind === 'otp' ? 'one-time-code' : 'off'}
          value={value}
          onChange={({ target }) => {
            setValue(target.value)
            onType(target.value)
          }}
        />
      </Field>
      {canRemember && (
        <LabelledCheckbox
          className={styles.remember}
          size="sm"
          checked={remember}
          onCheckedChange={setRemember}
          label={t('remote.sshPrompt.remember')}
        />
      )}
      {secondsLeft !== undefined && (
        <p role="timer" className={styles.lastCall}>
          {t('remote.sshPrompt.secondsLeft', { count: secondsLeft })}
        </p>
      )}
      <DialogFooter>
        {canSkipKey && (
          <Button variant="ghost" className={styles.skip} onClick={() => onReply({ type: 'skip-key' })}>
            {t('remote.sshPrompt.skipKey')}
          </Button>
        )}
        <Button onClick={() => onReply({ type: 'cancel' })}>{t('common.cancel')}</Button>
        <Button type="submit" variant="primary" disabled={value === '' || problem !== undefined}>
          {t('remote.sshPrompt.submit')}
        </Button>
      </DialogFooter>
    </form>
  )
}

/** Counts the last seconds down. Nothing while there is time. */
function useSecondsLeft(expiresAt: number, onExpired: () => void): number | undefined {
  // Passed as a function, so that React reads the clock once, on mount. Later values come from the
  // timer.
  const [now, setNow] = useState(Date.now)
  const leftMs = expiresAt - now
  useEffect(() => {
    // Also true on mount if the prompt has already expired, and `onExpired` then runs right after
    // the first render.
    if (leftMs <= 0) {
      onExpired()
      return
    }
    // Sleeps through the quiet time in one go and then ticks each second. With 100 seconds left,
    // the first timer takes 70 seconds, and the next ones take one each.
    const timer = setTimeout(() => setNow(Date.now()), leftMs > lastCallMs ? leftMs - lastCallMs : 1_000)
    // Clears the pending timer on unmount, so a prompt that is gone can't expire. A changed
    // `onExpired` also runs the effect again and starts the wait anew.
    return () => clearTimeout(timer)
  }, [leftMs, onExpired])
  // Rounds up, so 29,400 ms shows as 30 and zero appears only at the end. A late timer can make
  // the rest negative, which is shown as 0.
  return leftMs <= lastCallMs ? Math.max(0, Math.ceil(leftMs / 1_000)) : undefined
}
