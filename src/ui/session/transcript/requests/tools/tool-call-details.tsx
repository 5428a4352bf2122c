/*
 * Builds the opened body of a tool call from its content, input and output. File changes come
 * first as diffs, and the input appears only when there are none. A notice about oversized output,
 * pictures and text follow, depending on what the call holds and whether it failed.
 */
import { listDiffItems } from '#ui/work/files/diff-items.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { byteSize } from '#ui/session/byte-size.ts'
import { ToolOutputImages } from '#ui/session/transcript/rows/content/images/message-images.tsx'
import { ToolInput, ToolOutput } from '#ui/session/transcript/rows/elements/tool.tsx'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { useShortPath } from '../session-record.ts'
import { commandOf } from './call-input.ts'
import { outputBlocksOf, outputOf } from './call-output.ts'
import { listChanges } from './diff/file-change.ts'
import { FileDiff } from './diff/file-diff.tsx'
import { OutputText } from './output-text.tsx'
import { inputToShow } from './shown-input.ts'

/** Shows a tool call's input and output. For changes of files, the diff replaces both. */
export function ToolCallDetails({ call }: { call: ToolCallEntry }) {
  const t = useTranslation()
  const shortPath = useShortPath(call.sessionId)
  const changes = listChanges(call.content)
  // Supplies the start lines for the diffs. Items and changes are paired by index below, so both
  // lists must keep the same order.
  const items = listDiffItems(call.content, call.locations)
  const blocks = outputBlocksOf(call)
  const hasPictures = blocks.some(({ type }) => type === 'image')
  // Pictures take the place of the text output, so the text is emptied when at least one block is
  // an image.
  const output = hasPictures ? '' : outputOf(call)
  const hasFailed = call.status === 'failed'
  // Decides how text is shown: a command keeps the end of its output, other tools the start. A
  // failed command also keeps its normal output view, while other failed calls show the text as an
  // error. Beside a diff, text appears only after a failure.
  const isCommand = call.kind === 'execute' || commandOf(call.rawInput) !== undefined
  return (
    <>
      {changes.map((change, index) => (
        <FileDiff
          key={index}
          change={change}
          startLine={items[index]?.startLine}
          path={shortPath(change.path)}
          sectionId={call.id}
        />
      ))}
      {changes.length === 0 && <ToolInput input={inputToShow(call)} />}
      {call.outputTooLargeBytes !== undefined && (
        <ToolOutput output={t('agent.tool.outputTooLarge', { size: byteSize(t, call.outputTooLargeBytes) })} />
      )}
      {hasPictures && <ToolOutputImages blocks={blocks} title={call.title} />}
      {hasFailed && !isCommand ? (
        <ToolOutput errorText={output} />
      ) : (
        (changes.length === 0 || hasFailed) &&
        output && (
          <ToolOutput output={<OutputText text={output} keep={isCommand ? 'end' : 'start'} sectionId={call.id} />} />
        )
      )}
    </>
  )
}
