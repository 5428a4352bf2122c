import { Image } from 'lucide-react'
import { useState, type ComponentProps, type MouseEvent } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Button } from '../primitives/button/button.tsx'
import styles from './markdown.module.css'

/** What the person has asked for stays, also when its row is scrolled away and back. */
const askedAddresses = new Set<string>()

/**
 * Another machine's image is fetched only when the person asks for it: the address may tell that machine anything that
 * the writer of the text has read.
 */
export function MarkdownImage({ alt = '', src, ...props }: ComponentProps<'img'>) {
  const t = useTranslation()
  const [, setAskedAddress] = useState<string>()
  if (!src) return alt
  const host = URL.parse(src)?.host
  if (!host || askedAddresses.has(src)) {
    return <img {...props} src={src} alt={alt} loading="lazy" referrerPolicy="no-referrer" />
  }
  const show = (event: MouseEvent) => {
    // The image may stand in a link.
    event.preventDefault()
    askedAddresses.add(src)
    setAskedAddress(src)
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
