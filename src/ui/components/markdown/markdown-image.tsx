import { Image } from 'lucide-react'
import type { ComponentProps, MouseEvent } from 'react'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Button } from '../primitives/button/button.tsx'
import styles from './markdown.module.css'

/** What the person has asked for stays, also when its row is scrolled away and back. */
const askedAddresses = createPageValue<ReadonlySet<string>>(new Set())

/**
 * Another machine's image is fetched only when the person asks for it: the address may tell that machine anything that
 * the writer of the text has read. Names the machine of one that waits.
 */
export function useWaitingImageHost(src: string): string | undefined {
  const isAsked = usePageValue(askedAddresses).has(src)
  // An address may also lead to another machine without naming its protocol.
  const address = URL.parse(src, location.href)
  const isBesideThePage = address?.origin === location.origin && !URL.canParse(src)
  return isAsked || isBesideThePage ? undefined : address?.host || undefined
}

/** Stands for an image that waits. */
export function ImageOffer({ src, alt, host }: { src: string; alt: string; host: string }) {
  const t = useTranslation()
  const show = (event: MouseEvent) => {
    // The image may stand in a link.
    event.preventDefault()
    askedAddresses.set(new Set([...askedAddresses.read(), src]))
  }
  return (
    <span className={styles.imageOffer}>
      {alt}
      <Button variant="outline" size="xs" title={src} onClick={show}>
        <Image aria-hidden />
        {t('markdown.image.show', { host })}
      </Button>
    </span>
  )
}

export function MarkdownImage({ alt = '', src = '', ...props }: ComponentProps<'img'>) {
  const host = useWaitingImageHost(src)
  if (!src) return alt
  if (host) return <ImageOffer src={src} alt={alt} host={host} />
  return <img {...props} src={src} alt={alt} loading="lazy" referrerPolicy="no-referrer" />
}
