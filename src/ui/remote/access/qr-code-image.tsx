import { useEffect, useState } from 'react'
import styles from './access.module.css'

interface QrCodeImageProps {
  value: string
  label: string
}

/** Nothing for a value that is too long for any code. */
export default function QrCodeImage({ value, label }: QrCodeImageProps) {
  const [code, setCode] = useState<{ value: string; svg: string }>()
  useEffect(() => {
    let isCurrent = true
    void drawCode(value).then((svg) => {
      if (isCurrent && svg) setCode({ value, svg })
    })
    return () => {
      isCurrent = false
    }
  }, [value])
  if (code?.value !== value) return null
  // The library's drawing holds nothing of the value but its squares.
  return <div role="img" aria-label={label} className={styles.code} dangerouslySetInnerHTML={{ __html: code.svg }} />
}

async function drawCode(value: string): Promise<string | undefined> {
  try {
    const { renderSVG } = await import('uqr')
    return renderSVG(value, { border: 2, blackColor: '#000', whiteColor: '#fff' })
  } catch {
    return undefined
  }
}
