/*
 * Puts log entries into short English sentences for whoever reads a transcript.
 * `describeAcpSessionUpdate` words the updates in the agent protocol's form, and
 * `describeSessionEvent` the events around them. Both choose a sentence by the entry's type and
 * return undefined for a type they have no words for, so the caller can leave it out. Values taken
 * from an entry pass through `field`, which cleans them and puts in a fallback where one is
 * missing.
 */
import { isRecord, listOf, textOf } from '#common/json/read.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { clipText } from '#common/text/clip-text.ts'
import { membersOf } from './members.ts'

// One line for each entry of a log that is no message. Logs outlive versions, so no member is trusted to be there.

export const defaultToolTitle = 'a tool call'
/**
 * Limits a single field, not the whole sentence, so a line made of several fields can be longer.
 */
const maxFieldLength = 500
const maxSummarized = 8

/** A text on one line, and of limited length. */
export const cleanLine = (text: string): string => clipText(text.replace(/[\s\p{Cc}]+/gu, ' ').trim(), maxFieldLength)

/**
 * Missing, null and blank values give the fallback. 0 and false survive as `0` and `false`,
 * because they are turned into text before the `||` looks at them. An object shows as its JSON.
 */
function field(value: unknown, fallback: string): string {
  if (value === undefined || value === null) return fallback
  return cleanLine(typeof value === 'string' ? value : JSON.stringify(value)) || fallback
}

/**
 * Entries that are no records are dropped before the count, so 11 records give eight names and `3
 * more`. An empty list gives `none`.
 */
function summarize(value: unknown, nameOf: (entry: Record<string, unknown>) => string): string {
  const names = listOf(value).filter(isRecord).map(nameOf)
  const more = names.length > maxSummarized ? [`${names.length - maxSummarized} more`] : []
  return [...names.slice(0, maxSummarized), ...more].join(', ') || 'none'
}

export function describeAcpSessionUpdate(acpUpdate: AcpSessionUpdate): string | undefined {
  const update = membersOf(acpUpdate)
  switch (update.sessionUpdate) {
    case 'usage_update':
      return `Token usage: ${field(update.used, '?')} of ${field(update.size, '?')}.`
    case 'current_mode_update':
      return `Mode changed to ${field(update.currentModeId, 'an unnamed mode')}.`
    case 'available_commands_update':
      return `Available commands updated (${summarize(update.availableCommands, ({ name }) => field(name, '?'))}).`
    case 'config_option_update': {
      const options = summarize(
        update.configOptions,
        ({ id, currentValue }) => `${field(id, '?')}=${field(currentValue, '?')}`,
      )
      return `Config options updated (${options}).`
    }
    case 'session_info_update':
      // `in` tells a title that is there but null from one that the update doesn't mention: the
      // first gives empty quotes, the second the general sentence.
      return 'title' in update ? `Session titled “${field(update.title, '')}”.` : 'Session info updated.'
    case 'compaction_update':
      return `Compaction ${field(update.status, 'updated')}.`
    case 'compaction_summary_chunk':
      return 'Compaction summary recorded.'
    case 'notice': {
      const title = field(update.title, 'untitled')
      return textOf(update.description) ? `Notice: ${title}: ${field(update.description, '')}` : `Notice: ${title}.`
    }
    case 'plan_removed':
      return 'Plan removed.'
    default:
      return undefined
  }
}

export function describeSessionEvent(event: SessionUpdate): string | undefined {
  const update = membersOf(event)
  switch (event.type) {
    case 'permission_request':
      return `Permission requested for ${field(membersOf(update.toolCall).title, defaultToolTitle)}.`
    case 'permission_resolved':
      return update.outcome === 'abandoned'
        ? 'Permission left unanswered.'
        : `Permission resolved as ${field(update.optionId, 'an unnamed option')}.`
    case 'elicitation_request':
      // Without a message the line would end in the space after the colon, which `trimEnd`
      // removes.
      return `Question put to the user: ${field(update.message, '')}`.trimEnd()
    case 'elicitation_resolved':
      return `Question ${field(update.outcome, 'resolved')}.`
    case 'status':
      return `Status: ${field(update.state, 'unstated')}${'message' in update ? ` — ${field(update.message, '')}` : ''}`
    case 'error':
      // `hostMessage` is preferred to `message` when it holds a text.
      return `Error: ${field(textOf(update.hostMessage) ?? update.message, 'the agent reported an error with no message')}`
    case 'turn_complete':
      return update.stopReason === undefined ? 'Turn complete.' : `Turn complete (${field(update.stopReason, '?')}).`
    case 'prompt_queued':
      return 'Prompt queued.'
    case 'prompt_dropped':
      return update.reason === 'subagent-gone'
        ? 'Message for a sub-agent not delivered: it had finished or could not be reached.'
        : `Queued prompt dropped (${field(update.reason, 'no reason stated')}).`
    case 'shared_context_update': {
      const [items, removed] = [listOf(update.items), listOf(update.removedIds)]
      // Answered apart, since the sentence below would have nothing to put after its colon.
      if (items.length === 0 && removed.length === 0) return 'Shared context updated (nothing new).'
      // An item goes by its title, else its type, else `an item`. Items `a` and `b` with one
      // removed id give `Shared context updated: a, b; removed 1.`
      const titles = items.filter(isRecord).map(({ title, type }) => field(title, field(type, 'an item')))
      return `Shared context updated: ${titles.join(', ')}${removed.length > 0 ? `; removed ${removed.length}` : ''}.`
    }
    default:
      return undefined
  }
}
