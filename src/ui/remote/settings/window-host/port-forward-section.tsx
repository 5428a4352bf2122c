/*
 * Lists the forwarded ports of the window's host and lets the person open another, stop one or
 * stop them all. The list comes from usePortForwards and not from the answers of the calls made
 * here, so the actions have nothing but trouble to report. Each of them goes through run, which
 * holds one pending flag and one problem text for the whole section.
 */
import { X } from 'lucide-react'
import { useId, useState } from 'react'
import { isPort } from '#common/remote/connection-config.ts'
import type { PortForward, PortForwardRequest } from '#common/remote/remote-bridge.ts'
import { Field } from '#ui/components/inputs/field.tsx'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { remoteMember } from '#ui/work/machines/remote-member.ts'
import { portForwardFailureMessage } from '#ui/remote/links/forwarded-links.ts'
import { usePortForwards } from '#ui/remote/data/window-values.ts'
import styles from '../remote-settings.module.css'

/** Ports of the window's host that are open on this computer, too. */
export function PortForwardSection({ host }: { host: string }) {
  const t = useTranslation()
  const id = useId()
  const forwards = usePortForwards()
  const [port, setPort] = useState('')
  const { isPending, problem, run } = usePortForwardAction()

  // What the action returns is shown as the problem, so undefined stands for success. The field is
  // emptied on success alone; otherwise it keeps the port for another try.
  const add = () =>
    run(async () => {
      // The submit handler has tested the same number with isPort before.
      const { status } = await remoteMember('openPortForward')({ remotePort: Number(port) })
      if (status !== 'forwarded') return t('remote.portForward.unavailable')
      setPort('')
      return undefined
    })
  const stop = (forward: PortForwardRequest) => run(() => remoteMember('closePortForward')(forward))
  const stopAll = () =>
    run(async () => {
      // Waits for every closing, also when one fails; Promise.all would reject at the first
      // failure and end the pending state while others still run. With three forwards and the
      // second failing, the third is still tried, and the reason of the second is thrown for run
      // to put into words.
      const ends = await Promise.allSettled(forwards.map((forward) => remoteMember('closePortForward')(forward)))
      // If several fail, the first in the order of the list is the one reported.
      const failed = ends.find((end) => end.status === 'rejected')
      if (failed) throw failed.reason
    })
  return (
    <SettingsSection
      id="port-forwards"
      title={t('remote.portForward.title')}
      description={t('remote.portForward.titleHelp', { host })}
      aside={
        forwards.length > 1 && (
          <Button size="sm" disabled={isPending} onClick={stopAll}>
            {t('remote.portForward.stopAll')}
          </Button>
        )
      }
    >
      {forwards.length === 0 ? (
        <p className={styles.empty}>{t('remote.portForward.empty')}</p>
      ) : (
        <ul aria-label={t('remote.portForward.title')} className={styles.forwards}>
          {forwards.map((forward) => (
            <ForwardRow
              key={`${forward.remoteHost ?? ''}:${forward.remotePort}`}
              forward={forward}
              disabled={isPending}
              onStop={() => stop(forward)}
            />
          ))}
        </ul>
      )}
      <form
        className={styles.withButton}
        onSubmit={(event) => {
          event.preventDefault()
          // The field holds free text, so it is tested here as well as for the button.
          if (isPort(Number(port))) add()
        }}
      >
        <Field
          label={t('remote.portForward.port', { host })}
          htmlFor={id}
          message={problem === undefined ? null : { tone: 'error', text: problem }}
        >
          <Input id={id} inputMode="numeric" value={port} onChange={({ target }) => setPort(target.value)} />
        </Field>
        <Button type="submit" disabled={!isPort(Number(port))} loading={isPending}>
          {t('remote.portForward.add')}
        </Button>
      </form>
    </SettingsSection>
  )
}

interface ForwardRowProps {
  forward: PortForward
  /**
   * Comes from the pending flag of the section, so a row also waits for an action that another row
   * has started.
   */
  disabled: boolean
  onStop: () => void
}

/**
 * Shows the port on the host beside its address on this computer. Remote port 3000 at local port
 * 40123 reads 3000, with a link to localhost:40123; with db as the remoteHost it reads db:3000.
 */
function ForwardRow({ forward: { remoteHost, remotePort, localPort }, disabled, onStop }: ForwardRowProps) {
  const t = useTranslation()
  const address = `localhost:${localPort}`
  return (
    <li>
      <span className={styles.name}>{remoteHost ? `${remoteHost}:${remotePort}` : remotePort}</span>
      <a
        data-forwarded
        href={`http://${address}`}
        target="_blank"
        rel="noreferrer"
        aria-label={t('remote.portForward.open', { address })}
        className={styles.address}
      >
        {address}
      </a>
      <IconButton
        size="sm"
        label={t('remote.portForward.stop', { port: remotePort })}
        disabled={disabled}
        onClick={onStop}
      >
        <X aria-hidden />
      </IconButton>
    </li>
  )
}

/** One at a time; the last failure stays until the next try. */
function usePortForwardAction() {
  const t = useTranslation()
  // run doesn't look at this itself; the section passes it to its buttons to keep to one action.
  const [isPending, setPending] = useState(false)
  const [problem, setProblem] = useState<string>()
  return {
    isPending,
    problem,
    /** The action may answer why it did nothing. */
    run: (action: () => Promise<string | undefined | void>) => {
      setProblem(undefined)
      setPending(true)
      // catch stands before then, so the message made from an error takes the same path as a
      // reason that the action answers, and pending is cleared after both.
      void action()
        .catch((err: unknown) => portForwardFailureMessage(err, t))
        .then((reason) => {
          if (reason) setProblem(reason)
          setPending(false)
        })
    },
  }
}
