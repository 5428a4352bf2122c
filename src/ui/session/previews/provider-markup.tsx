import { createContext, use, useMemo, type ComponentProps } from 'react'
import { isGitLabProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import { MarkdownImage } from '#ui/components/markdown/markdown-image.tsx'
import { Markdown, type MarkdownComponents } from '#ui/components/markdown/markdown.tsx'
import { MessageLink } from '../transcript/rows/content/message-link.tsx'
import { TaskLinksScope } from '../transcript/rows/content/task-links.tsx'
import { useProviderImage } from '#ui/providers/data/item-queries.ts'

interface ItemOfHost {
  providerId: ProviderId
  itemUrl: string
  commentId?: string
}

const ItemContext = createContext<ItemOfHost | null>(null)

/** An image from a git host. The back end loads it, because many are shown only to people who are signed in there. */
function ItemImage({ src = '', ...props }: ComponentProps<'img'>) {
  const item = use(ItemContext)
  const reference = item && src.startsWith('https:') ? { ...item, src } : undefined
  const { data: image, isPending } = useProviderImage(reference)
  if (image) return <img {...props} alt={props.alt ?? ''} src={image} />
  if (reference && isPending) return props.alt
  return <MarkdownImage {...props} src={src} />
}

const components: MarkdownComponents = { a: MessageLink, img: ItemImage }

/** The text of an issue, a pull request or a comment, with its images. */
export function ProviderMarkup({ providerId, itemUrl, commentId, source }: ItemOfHost & { source: string }) {
  const item = useMemo(
    () => ({ providerId, itemUrl, ...(commentId !== undefined && { commentId }) }),
    [providerId, itemUrl, commentId],
  )
  return (
    <ItemContext value={item}>
      {/* Numbers such as `#12` belong to the item's own repository, also when a conversation shows the card. */}
      <TaskLinksScope taskId={undefined} repoId={undefined}>
        {/* GitLab begins a merge request with its commit's message, whose lines are wrapped, and joins them. */}
        <Markdown source={source} components={components} keepsLines={!isGitLabProvider(providerId)} />
      </TaskLinksScope>
    </ItemContext>
  )
}
