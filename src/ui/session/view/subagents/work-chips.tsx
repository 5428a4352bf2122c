/*
 * Builds the chips for working subagents and draws a strip of chips of any kind. `subagentChips`
 * turns rows into plain chip data with a short line on the latest step, and `WorkChipStrip`
 * renders that data without knowing where it came from. What a click does is settled last, in
 * `ChipBody`: the chip's own action comes first, then a jump to its row.
 */
import { Bot } from 'lucide-react'
import type { Translator } from '#contract/messages/translator.ts'
import { StatusDot } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import type {
  RowReference,
  WorkChip as BackgroundWorkChip,
} from '#ui/session/transcript/requests/origins/background-work.tsx'
import { ToolTitle } from '#ui/session/transcript/requests/tools/tool-title.tsx'
import { useScrollControls } from '#ui/session/transcript/rows/scroll-controls.ts'
import type { TranscriptEntry } from '#ui/session/transcript/stream/entries.ts'
import styles from './work-chips.module.css'

export interface WorkChip extends BackgroundWorkChip {
  /** Called instead of jumping to the row. */
  onActivate?: () => void
}

/**
 * A chip for each working subagent, with its current step. `threads` are keyed by the tool calls that started the
 * subagents.
 */
export const subagentChips = (
  t: Translator,
  rows: readonly RowReference[],
  open: (toolCallId: string) => void,
  threads: ReadonlyMap<string, readonly TranscriptEntry[]>,
): WorkChip[] =>
  rows.map(({ entry: { id, title, toolCallId }, index }) => {
    // A subagent without a known thread counts as one without steps, so its chip shows the name
    // alone.
    const activity = latestActivity(threads.get(toolCallId) ?? [])
    return {
      id,
      index,
      label: t('chat.subagentPane.open'),
      onActivate: () => open(toolCallId),
      content: (
        <span className={styles.content}>
          <Bot aria-hidden className={iconClass('sm', styles.tone)} />
          <span className={styles.name}>{title || t('chat.subagent')}</span>
          {activity && (
            <span className={styles.activity}>
              <ToolTitle title={activity} />
            </span>
          )}
          <StatusDot size="sm" pulse aria-hidden className={styles.tone} />
        </span>
      ),
    }
  })

/**
 * The latest tool call or assistant entry decides, and entries of other types are skipped. A tool
 * call gives its title. An assistant entry gives the last line of its text, so "Looking\nFound
 * it\n" becomes "Found it": trimming first keeps the final line break from yielding a blank line.
 * If the text is blank the result is empty and the chip leaves the step out; earlier entries are
 * not tried.
 */
function latestActivity(thread: readonly TranscriptEntry[]): string | undefined {
  const entry = thread.findLast(({ type }) => type === 'tool_call' || type === 'assistant')
  if (entry?.type === 'tool_call') return entry.title
  if (entry?.type !== 'assistant') return undefined
  // Blocks that are not text add nothing, and the others are joined without a separator.
  const text = entry.content.map((block) => (block.type === 'text' ? block.text : '')).join('')
  return text.trim().split('\n').at(-1)
}

/** Shows the chips in one line that scrolls sideways. */
export function WorkChipStrip({ chips }: { chips: readonly WorkChip[] }) {
  if (chips.length === 0) return null
  return (
    <div data-slot="work-chips" className={styles.strip}>
      {chips.map((chip) => (
        <div key={chip.id} className={styles.chip}>
          <ChipBody chip={chip} />
          {chip.action}
        </div>
      ))}
    </div>
  )
}

function ChipBody({ chip: { content, index, label, onActivate } }: { chip: WorkChip }) {
  const { scrollToIndex } = useScrollControls()
  // The index is compared with undefined because 0 is a valid row. A chip with neither an action
  // nor a row has nothing to activate, so it becomes a focusable note in place of a button.
  const activate = onActivate ?? (index === undefined ? undefined : () => scrollToIndex(index))
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        {activate ? (
          <button type="button" aria-label={label} className={styles.body} onClick={activate}>
            {content}
          </button>
        ) : (
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- its tooltip opens on focus
          <span tabIndex={0} role="note" aria-label={label} className={styles.body}>
            {content}
          </span>
        )}
      </TooltipTrigger>
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}
