import { planTextOfToolCall } from '#common/agents/tool-input.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { byteSize } from '#ui/session/byte-size.ts'
import { artifactRowText } from '../requests/artifacts/artifact-text.ts'
import { shortenPath } from '#common/text/shorten-path.ts'
import { headlineOf } from '../requests/tools/call-headline.ts'
import { outputBlocksOf, outputOf } from '../requests/tools/call-output.ts'
import { listChanges, namesFile, type DiffContent } from '../requests/tools/diff/file-change.ts'
import { inputToShow } from '../requests/tools/shown-input.ts'
import { isTextBlock, mergeAssistantContent } from '../rows/content/assistant-content.ts'
import { printToolInput } from '../rows/elements/tool-input.ts'
import type { ListEntry } from '../rows/entries/list-entries.ts'
import { toolCallPresentationKind } from '../rows/entries/presentation-kind.ts'
import { subagentPrompt, subagentResult, subagentStatus, subagentType } from '../rows/entries/subagent-threads.ts'
import type { SystemEntry, ToolCallEntry } from '../stream/entries.ts'
import { sendFailureNoticeText } from '../stream/turn-retry/notice-text.ts'
import { turnRetryOutageText } from '../stream/turn-retry/outage.ts'
import { foldText } from './fold-text.ts'
import { markdownText } from './markdown-text.ts'
import { attachmentsSegment, promptSegment, resultSegment, titleSegment } from './segment-ids.ts'

/**
 * A searchable text of a row, in the order of display. It contains exactly what is on screen when its section is open:
 * otherwise the search would lead to a place without a match.
 */
export interface SearchSegment {
  /**
   * The id of the section that has to be open, or of the row. The element that shows the text has it as an attribute.
   */
  openId: string
  /**
   * The text, as `foldText` writes it. With `exact`, it contains more than the row shows, and only serves to exclude
   * rows quickly.
   */
  text: string
  exact?: () => string
}

const apart = '\n\n'
const join = (parts: readonly (string | undefined)[]) => parts.filter(Boolean).join(apart)

const known = new WeakMap<
  ListEntry,
  { folder: string | undefined; locale: string; segments: readonly SearchSegment[] }
>()

/** The searchable texts of an entry. Paths are relative to the session's folder, as on screen. */
export function entrySearchText(entry: ListEntry, folder?: string): readonly SearchSegment[] {
  const { locale } = translate
  const before = known.get(entry)
  if (before && before.folder === folder && before.locale === locale) return before.segments
  const segments = readSegments(entry, folder).filter(({ text }) => text !== '')
  known.set(entry, { folder, locale, segments })
  return segments
}

const segment = (openId: string, text: string | undefined): SearchSegment => ({ openId, text: foldText(text ?? '') })

function readSegments(entry: ListEntry, folder: string | undefined): SearchSegment[] {
  const { id } = entry
  switch (entry.type) {
    case 'user':
      return [
        segment(attachmentsSegment(id), join((entry.attachments ?? []).map(({ name }) => name))),
        segment(id, markdownText(entry.content)),
      ]
    case 'assistant':
      return [
        segment(
          id,
          join(
            mergeAssistantContent(entry.content)
              .filter(isTextBlock)
              .map(({ text }) => markdownText(text)),
          ),
        ),
      ]
    case 'tool_call':
      return toolCallSearchText(entry, folder)
    case 'tool_cluster':
      return entry.calls.flatMap((call) => entrySearchText(call, folder))
    case 'plan':
      return [segment(id, join(entry.entries.map(({ content }) => content)))]
    case 'system':
      return [segment(id, systemText(entry))]
    case 'compaction':
      return [segment(id, markdownText(entry.error ?? entry.summary))]
    case 'shared_context':
      return [segment(id, join(entry.items.map(({ title }) => title)))]
    case 'permission_request':
      return [segment(id, join([entry.toolCall.title ?? '', ...inputTexts(entry.toolCall.rawInput)]))]
    case 'elicitation_request':
      return [segment(id, join([entry.message, ...entry.questions.map(({ question }) => question)]))]
    case 'thought':
    case 'loading':
      return []
  }
}

/** The text of a system entry. Its `content` is in English, so mostly the row's translated text is searched. */
function systemText({ content, notice, turnRetryOutage, accountMove }: SystemEntry): string {
  if (notice?.kind === 'agent') return join([content, notice.description])
  if (turnRetryOutage) return turnRetryOutageText(translate, turnRetryOutage, Date.now())
  return sendFailureNoticeText(translate, { notice: notice ?? accountMove }) ?? content
}

function inputTexts(input: unknown): (string | undefined)[] {
  const { command, rest } = printToolInput(input)
  return [command, rest]
}

function toolCallSearchText(call: ToolCallEntry, folder: string | undefined): SearchSegment[] {
  const { id } = call
  const plainTitle = (title: string) => title.replaceAll('`', '')
  if (call.artifact) {
    const { action } = call.artifact.input
    // The row of such a failure shows none of this text.
    const hasNoText = call.status === 'failed' && (action === 'publish' || action === 'delete')
    return hasNoText ? [] : [segment(id, join(Object.values(artifactRowText(translate, call))))]
  }
  switch (toolCallPresentationKind(call)) {
    case 'plan':
      return [segment(id, markdownText(planTextOfToolCall(call) ?? ''))]
    case 'subagent':
      return [
        segment(titleSegment(id), join([plainTitle(call.title), subagentType(call)])),
        segment(promptSegment(id), markdownText(subagentPrompt(call) ?? '')),
        segment(resultSegment(id), subagentStatus(call) === 'running' ? '' : markdownText(subagentResult(call) ?? '')),
      ]
    default: {
      const { title, detail } = headlineOf(call, folder)
      return [segment(titleSegment(id), join([plainTitle(title), detail])), bodySegment(call, title, folder)]
    }
  }
}

/** The text of a tool call's content. Diffs replace its input and output, as on screen. */
function bodySegment(call: ToolCallEntry, title: string, folder: string | undefined): SearchSegment {
  const { id, content = [], outputTooLargeBytes: bytes } = call
  const hasFailed = call.status === 'failed'
  const notice = bytes === undefined ? '' : translate('agent.tool.outputTooLarge', { size: byteSize(translate, bytes) })
  const hasPictures = outputBlocksOf(call).some(({ type }) => type === 'image')
  const output = () => (hasPictures ? '' : outputOf(call))
  const diffs = content.filter((part): part is DiffContent => part.type === 'diff')
  if (diffs.length === 0) return segment(id, join([...inputTexts(inputToShow(call)), notice, output()]))

  const failure = hasFailed ? output() : ''
  const isAlone = diffs.length === 1 && !hasFailed
  const exact = () =>
    listChanges(content).flatMap(({ path, hunks }) => [
      isAlone && namesFile(title, path) ? '' : shortenPath(path, folder),
      ...hunks.map(({ lines }) => lines.map(({ text }) => text).join('\n')),
    ])
  const all = diffs.flatMap(({ path, oldText, newText }) => [path, oldText ?? '', newText ?? ''])
  return {
    ...segment(id, join([...all, notice, failure])),
    // Called only when the quick text holds the word: comparing thousands of files takes seconds.
    exact: () => foldText(join([...exact(), isAlone ? '' : notice, failure])),
  }
}
