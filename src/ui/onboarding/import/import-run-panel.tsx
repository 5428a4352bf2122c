import { CircleCheck, CircleStop, Download, LoaderCircle, RotateCw, TriangleAlert } from 'lucide-react'
import { useEffect, useRef, type FocusEvent } from 'react'
import type { ImportRun } from '#common/onboarding/import.ts'
import type { MessageKey } from '#contract/messages/english.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { openImportAppsDialog } from './import-apps-request.ts'
import { importRunState, importSummary, type ImportRunState } from './import-run-texts.ts'
import styles from './import.module.css'

const toneIcons = {
  running: [LoaderCircle, spinning],
  clean: [CircleCheck, styles.clean],
  failed: [TriangleAlert, styles.failed],
  stopped: [CircleStop, undefined],
} as const

export function ImportRunToneIcon({ tone, className }: { tone: ImportRunState; className?: string }) {
  const [Icon, toneClass] = toneIcons[tone]
  return <Icon aria-hidden className={iconClass(undefined, mergeClassNames(toneClass, className))} />
}

interface ImportActionRowProps {
  icon: IconComponent
  labelKey: MessageKey
  onClick: () => void
}

export function ImportActionRow({ icon: Icon, labelKey, onClick }: ImportActionRowProps) {
  const t = useTranslation()
  return (
    <Button variant="ghost" size="sm" className={styles.action} onClick={onClick}>
      <Icon aria-hidden />
      {t(labelKey)}
    </Button>
  )
}

/** How the run goes, or how it went. */
export function ImportRunPanel({ run }: { run: ImportRun }) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const state = importRunState(run)
  const { id, apps, failures, stopRequested } = run
  const { panel, summary, noteFocus } = useKeptFocus(`${state} ${stopRequested} ${failures.length}`)
  const attempt = (request: Promise<unknown>) =>
    void request.catch((cause: unknown) => toast.error({ title: t('importRun.label'), cause }))
  return (
    <div ref={panel} className={styles.panel} onFocus={noteFocus} onBlur={noteFocus}>
      <div ref={summary} tabIndex={-1} className={styles.summary}>
        <ImportRunToneIcon tone={state} />
        <div>
          <strong>
            {t(state === 'running' && stopRequested ? 'importRun.title.stopping' : `importRun.title.${state}`)}
          </strong>
          {state !== 'running' && <p>{importSummary(t, run)}</p>}
        </div>
      </div>
      {state === 'running' && (
        <ul className={styles.apps}>
          {apps.map(({ sourceId, label, done, total }) => (
            <li key={sourceId}>
              <span className={styles.cut}>{label}</span>
              <progress aria-label={label} value={done} max={total} />
              <small>{t('importRun.appProgress', { done, total })}</small>
            </li>
          ))}
        </ul>
      )}
      {failures.length > 0 && (
        <ul className={styles.failures}>
          {failures.map(({ sourceId, kind, key, title, message }) => (
            <li key={`${sourceId} ${kind} ${key}`}>
              <div>
                <strong>{title}</strong>
                {message && <p>{message}</p>}
              </div>
              <IconButton
                label={t('importRun.retryItem', { title })}
                onClick={() => attempt(app.retryImportItem(id, sourceId, kind, key))}
              >
                <RotateCw aria-hidden />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      <div className={styles.actions}>
        {state === 'running' ? (
          <Button size="sm" disabled={stopRequested} onClick={() => attempt(app.stopImportRun(id))}>
            {t('importRun.stop')}
          </Button>
        ) : (
          <>
            <ImportActionRow icon={Download} labelKey="importRun.importMore" onClick={() => openImportAppsDialog()} />
            <Button size="sm" onClick={() => attempt(app.dismissImportRun(id))}>
              {t('importApps.done')}
            </Button>
          </>
        )}
      </div>
    </div>
  )
}

/** When the control that had the focus goes or is disabled, the focus goes to the summary instead of nowhere. */
function useKeptFocus(change: string) {
  const panel = useRef<HTMLDivElement>(null)
  const summary = useRef<HTMLDivElement>(null)
  const control = useRef<Element>(null)
  useEffect(() => {
    const last = control.current
    const active = document.activeElement
    if (!last || (last.isConnected && !last.matches(':disabled'))) return
    if (active && active !== document.body && active !== last) return
    control.current = null
    summary.current?.focus()
  }, [change])
  return {
    panel,
    summary,
    noteFocus: ({ type, target, relatedTarget }: FocusEvent) => {
      if (type === 'focus') control.current = target
      else if (relatedTarget && !panel.current?.contains(relatedTarget)) control.current = null
    },
  }
}
