import { useEffect, useEffectEvent, useState } from 'react'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { artifactPreviewUrl } from '#ui/session/transcript/rows/content/artifact-preview.ts'
import styles from './viewer.module.css'

/** A page that loads its pictures from elsewhere may take long. */
const loadLimitMs = 20_000

interface HtmlPreviewProps {
  path: string
  name: string
  /** Another one loads the page anew. */
  request: string
  /** Called once for each request that shows nothing. */
  onUnavailable: () => void
}

/** A page from the disk, on an origin of its own, and without its scripts. */
export function HtmlPreview({ path, name, request, onUnavailable }: HtmlPreviewProps) {
  const t = useTranslation()
  const { app } = useBackendClient()
  const attempt = `${request}\0${path}`
  const [opened, setOpened] = useState<{ attempt: string; address: string }>()
  const [loaded, setLoaded] = useState<string>()
  const giveUp = useEffectEvent(onUnavailable)
  const address = opened?.attempt === attempt ? opened.address : undefined
  const isLoaded = loaded === attempt

  useEffect(() => {
    let isOver = false
    openPage(app, path).then(
      (source) => {
        if (isOver) return
        if (source === undefined) giveUp()
        else setOpened({ attempt, address: source })
      },
      () => isOver || giveUp(),
    )
    return () => {
      isOver = true
    }
  }, [app, path, attempt])

  useEffect(() => {
    if (isLoaded) return
    const timer = setTimeout(() => giveUp(), loadLimitMs)
    return () => clearTimeout(timer)
  }, [attempt, isLoaded])

  return (
    <section aria-label={t('fileViewer.contentsLabel', { name })} className={styles.frame}>
      {address && <iframe key={address} src={address} title={name} sandbox="" onLoad={() => setLoaded(attempt)} />}
      {!isLoaded && (
        <div className={styles.cover}>
          <LoadingStatus label={t('fileViewer.loading')} />
        </div>
      )}
    </section>
  )
}

/** Answers the address of the page; nothing when it can't be shown. */
async function openPage(app: Pick<BackendClient['app'], 'openHtmlPreview'>, path: string): Promise<string | undefined> {
  const answer = await app.openHtmlPreview(path)
  if (answer.status !== 'ok') return undefined
  const address = artifactPreviewUrl(getHostBridge()?.bindingKind, answer.capability, answer.fileName)
  // A frame loads an error as it does a page. On the desktop the page has another origin, which can't be asked.
  const isServed = !address.startsWith('/') || (await fetch(address, { method: 'HEAD' })).ok
  return isServed ? address : undefined
}
