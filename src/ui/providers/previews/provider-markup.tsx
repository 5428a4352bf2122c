/*
 * Renders markup written on a host, with images fetched through the back end where that is
 * possible. The item the text belongs to travels by context, because the Markdown component
 * creates the images itself and can't be handed the item for them. Links go to the component that
 * messages use.
 */
import { skipToken, useQuery } from '@tanstack/react-query'
import { createContext, use, useMemo, type ComponentProps } from 'react'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { MarkdownImage } from '#ui/components/markdown/markdown-image.tsx'
import { Markdown, type MarkdownComponents } from '#ui/components/markdown/markdown.tsx'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { MessageLink } from '#ui/session/transcript/rows/content/message-link.tsx'

interface ItemOfHost {
  providerId: ProviderId
  itemUrl: string
  commentId?: string
}

const ItemContext = createContext<ItemOfHost | null>(null)

/** Hosts show many images only to people who are signed in there, so the back end reads them with its connection. */
function ItemImage({ src = '', ...props }: ComponentProps<'img'>) {
  const item = use(ItemContext)
  const { provider } = useBackendClient()
  // Only https images inside an item are asked of the back end. Relative addresses, data URLs and
  // plain http go straight to the ordinary image below.
  const reference = item && src.startsWith('https:') ? { ...item, src } : undefined
  // An image once read is kept as fresh for good, and a failed read is not repeated but falls
  // through to the ordinary image.
  const { data: image, isPending } = useQuery({
    queryKey: queryKeys.providerImage(reference),
    queryFn: reference ? ({ signal }) => withAbortSignal(provider, { signal }).getProviderImage(reference) : skipToken,
    staleTime: Infinity,
    retry: false,
  })
  if (image) return <img {...props} alt={props.alt ?? ''} src={`data:${image.mimeType};base64,${image.data}`} />
  // A skipped query stays pending too, so without the check for a reference an image that is never
  // asked for would show its alternative text forever.
  if (reference && isPending) return props.alt
  return <MarkdownImage {...props} src={src} />
}

const components: MarkdownComponents = { a: MessageLink, img: ItemImage }

/** The text of an issue, a pull request or a comment, with the images that belong to it. */
export function ProviderMarkup({ providerId, itemUrl, commentId, source }: ItemOfHost & { source: string }) {
  // Keeps the context value the same object while the item is unchanged, so that a new source
  // alone doesn't render each image again.
  const item = useMemo(
    () => ({ providerId, itemUrl, ...(commentId !== undefined && { commentId }) }),
    [providerId, itemUrl, commentId],
  )
  return (
    <ItemContext value={item}>
      <Markdown source={source} components={components} />
    </ItemContext>
  )
}
