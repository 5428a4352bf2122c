import { planTextOfToolCall } from '#common/agents/tool-input.ts'
import { toolDisplayTitle } from '#common/agents/tool-title.ts'
import type { ToolCallContent, ToolKind } from '#common/session/acp.ts'
import { UnsentPlanNotes } from '#ui/session/plan/unsent-plan-notes.tsx'
import { MessageMarkdown } from '#ui/session/transcript/rows/content/message-markdown.tsx'
import type { PermissionRequestEntry, ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { useSessionStream } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { HighlightedCode } from '#ui/components/code-blocks/highlighted-code.tsx'
import { countEmptyLines } from '../empty-lines.ts'
import { useShortPath } from '../session-record.ts'
import { commandOf, isCommandTitle, otherInputOf, purposeOf } from '../tools/call-input.ts'
import { listChanges, namesFile } from '../tools/diff/file-change.ts'
import { FileDiff } from '../tools/diff/file-diff.tsx'
import styles from './permission-subject.module.css'

/** The tool call that a permission request is about. */
export interface AskedCall {
  toolCallId: string
  title: string
  kind: ToolKind | undefined
  /** The agent's reason for the call. */
  purpose?: string | undefined
  input: unknown
  content: readonly ToolCallContent[]
}

/**
 * Joins what the agent has told with the request and with the tool call before it: some agents describe the call in
 * only one of them.
 */
export function askedCallOf({ toolCall }: PermissionRequestEntry, call: ToolCallEntry | undefined): AskedCall {
  const kind = toolCall.kind ?? call?.kind
  return {
    toolCallId: toolCall.toolCallId,
    title: toolDisplayTitle(toolCall.title ?? call?.title, kind),
    kind,
    purpose: purposeOf(toolCall.rawInput) ?? purposeOf(call?.rawInput),
    input: toolCall.rawInput ?? call?.rawInput,
    content: toolCall.content?.length ? toolCall.content : (call?.content ?? []),
  }
}

/** The agent's own sentence for the call, when it says more than the details below it. */
export function describeCall({ title, purpose, input, content }: AskedCall): string | undefined {
  const isChange = content.some((entry) => entry.type === 'diff' && namesFile(title, entry.path))
  return isCommandTitle(title, input) || isChange ? purpose : title
}

/**
 * Shows everything that the agent will do if it is allowed to, so that nobody has to look elsewhere before they answer.
 */
export function PermissionSubject({ call, sessionId }: { call: AskedCall; sessionId: string }) {
  const t = useTranslation()
  const shortPath = useShortPath(sessionId)
  const { data: hasPlanRow } = useSessionStream(
    sessionId,
    ({ planToolCallIds }) => planToolCallIds.has(call.toolCallId),
    {
      enabled: false,
    },
  )
  const changes = listChanges(call.content)
  if (changes.length > 0) {
    return (
      // The colours of the code come later, and a live region would have it read out again.
      <div aria-live="off" className={styles.subject}>
        {changes.map((change, index) => (
          <FileDiff key={index} change={change} path={shortPath(change.path)} />
        ))}
      </div>
    )
  }
  if (call.kind === 'switch_mode') {
    const plan = !hasPlanRow && planTextOfToolCall({ rawInput: call.input, content: [...call.content] })
    return (
      <>
        {plan && <MessageMarkdown source={plan} className={styles.plan} />}
        <UnsentPlanNotes sessionId={sessionId} />
      </>
    )
  }
  const command = commandOf(call.input)
  const rest = otherInputOf(call.input)
  const texts = rest.length === 0 && command === undefined ? textsOf(call.content) : []
  return (
    <div className={styles.subject}>
      {command !== undefined && (
        <pre className={styles.command}>
          <code>
            <HighlightedCode code={countEmptyLines(t, command)} language="bash" />
          </code>
        </pre>
      )}
      {rest.length > 0 && (
        <dl className={styles.facts}>
          {rest.map(({ name, value }) => (
            <div key={name}>
              <dt>{name}</dt>
              <dd>{countEmptyLines(t, value)}</dd>
            </div>
          ))}
        </dl>
      )}
      {texts.map((text, index) => (
        <MessageMarkdown key={index} source={text} />
      ))}
    </div>
  )
}

const textsOf = (content: readonly ToolCallContent[]) =>
  content.flatMap((entry) => (entry.type === 'content' && entry.content.type === 'text' ? entry.content.text : []))
