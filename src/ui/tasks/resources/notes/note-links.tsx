import type { ComponentProps } from 'react'
import { MessageLink } from '#ui/session/transcript/rows/content/message-link.tsx'

/** A link in a note. What it names of Orvane's own shows as a chip, unless somebody gave it a text of their own. */
export const NoteMarkdownLink = (props: ComponentProps<typeof MessageLink>) => <MessageLink {...props} />
