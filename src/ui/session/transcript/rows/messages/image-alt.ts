import { useCallback } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

/** The alternative text for pictures without a name: their number in the message. */
export function useImageAlt(): (index: number, count: number) => string {
  const t = useTranslation()
  return useCallback(
    (index, count) => (count === 1 ? t('chat.image.single') : t('chat.image.numbered', { index: index + 1, count })),
    [t],
  )
}
