/*
 * Turns the Markdown of a reply into the ordered segments that the voice speaks. The text is
 * parsed into a tree, blocks before the start offset are dropped, and the rest becomes speech
 * segments. Prose is then split further into sentences, while other kinds stay whole.
 */
import type { Nodes } from 'mdast'
import { parseMarkdown } from '#ui/components/markdown/tree/parse-markdown.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { SpokenReply } from './read-aloud-engine.ts'
import { markdownBlockToSpeech, type SpeechPhrases, type SpeechSegment } from '#ui/voice/read-aloud/speech-text.ts'
import type { ReadingSegment } from '#ui/voice/read-aloud/speech-engine.ts'

const phrases: SpeechPhrases = {
  codeBlock: (count) => translate('chat.readAloud.codeBlock', { count }),
  diff: (count) => translate('chat.readAloud.diff', { count }),
  table: (count) => translate('chat.readAloud.table', { count }),
  // A getter, so that the phrase is translated at each use like its neighbours; a plain value
  // would keep the language in which the module was loaded.
  get equation() {
    return translate('chat.readAloud.equation')
  },
  linkTo: (target) => translate('chat.readAloud.linkTo', { target }),
}

/** Splits a reply into sentences, so that the voice begins soon and the transcript can mark the spoken one. */
export function listSentences({ messageId, markdown }: SpokenReply, startOffset = 0): ReadingSegment[] {
  const segments: SpeechSegment[] = []
  markdownBlockToSpeech(dropBefore(parseMarkdown(markdown), startOffset), phrases, segments)
  const sentences = new Intl.Segmenter(translate.locale, { granularity: 'sentence' })
  // Segments without a letter or digit go before the numbering, so ordinals have no gaps: of
  // "One.", "---" and "Two.", the last gets ordinal 1.
  return segments
    .flatMap(({ kind, text }): SpeechSegment[] =>
      kind === 'prose'
        ? Array.from(sentences.segment(text), ({ segment }) => ({ kind, text: segment.trim() }))
        : [{ kind, text }],
    )
    .filter(({ text }) => /[\p{L}\p{N}]/u.test(text))
    .map((segment, ordinal) => ({ ...segment, ordinal, messageId }))
}

const containers = new Set(['root', 'list', 'listItem', 'blockquote'])

/** Leaves out the blocks that end before an offset of the text. */
function dropBefore<Node extends Nodes>(node: Node, offset: number): Node {
  // A block that isn't a container is kept whole: with offset 30, a paragraph from 10 to 50 is
  // read from its start.
  if (offset === 0 || !containers.has(node.type) || !('children' in node)) return node
  // A block that ends exactly at the offset is dropped; one without a position counts as endless
  // and stays.
  const children = node.children
    .filter(({ position }) => (position?.end.offset ?? Infinity) > offset)
    .map((child) => dropBefore(child, offset))
  return { ...node, children }
}
