import type { Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { isTextOrNull } from '#common/json/checks.ts'
import { opensOnTag } from '#common/prompts/injected-context.ts'
import { isRecord, textOf, type JsonRecord } from '#common/json/read.ts'
import { createFileMetadataCache, type FileMetadataCache } from '#backend/foundation/files/file-caches.ts'
import type { TranscriptFold } from '#backend/agents/adapters/members/transcripts.ts'
import { isRealPrompt, parseRecords, slashCommandOf, stringOf } from './records.ts'

const sources = ['customTitle', 'aiTitle', 'agentName', 'lastPrompt', 'slug'] as const
type TitleSources = Record<(typeof sources)[number], string | null>

const longestPromptTitle = 80
const standardSliceBytes = 64 * 1024
const mostCaches = 8
/**
 * How many titles are remembered. A listing of more files than this would push out each title before it is asked for
 * again.
 */
const mostTitles = 50_000

const caches = new Map<string, FileMetadataCache<{ title: string | null }>>()

export class ClaudeTitleFold implements TranscriptFold<string | null> {
  #kept: TitleSources = { customTitle: null, aiTitle: null, agentName: null, lastPrompt: null, slug: null }

  static fromState(state: unknown): ClaudeTitleFold | null {
    if (!isRecord(state) || state.v !== 1 || !sources.every((name) => isTextOrNull(state[name]))) return null
    const fold = new ClaudeTitleFold()
    for (const name of sources) fold.#kept[name] = state[name] as string | null
    return fold
  }

  accept(record: unknown): void {
    if (!isRecord(record)) return
    const kept = this.#kept
    kept.slug ??= slugOf(record)
    if (record.type === 'custom-title') kept.customTitle = stringOf(record.customTitle) ?? null
    else if (record.type === 'ai-title') kept.aiTitle = stringOf(record.aiTitle) ?? null
    else if (record.type === 'agent-name') kept.agentName = stringOf(record.agentName) ?? null
    else if (record.type === 'last-prompt') {
      const prompt = stringOf(record.lastPrompt)
      // The stored prompt is cut off, mostly before the context ends that Orvane has put in front of the person's words.
      const isTitle = prompt === undefined || (isRealPrompt(prompt) && !slashCommandOf(prompt) && !opensOnTag(prompt))
      if (isTitle) kept.lastPrompt = prompt ?? null
    }
  }

  value = () => titleOf(this.#kept)
  toState = () => ({ v: 1, ...this.#kept })
}

const titleRecords: unknown[] = ['custom-title', 'ai-title', 'agent-name', 'last-prompt']

/** The part of a record that the title is made from. */
export function titlePart(record: unknown): unknown {
  if (!isRecord(record)) return undefined
  const { type, slug } = record
  return titleRecords.includes(type) ? record : textOf(slug) && { slug }
}

function titleOf({ customTitle, aiTitle, agentName, slug, lastPrompt }: TitleSources): string | null {
  const prompt = (lastPrompt ?? '').replace(/\s+/g, ' ').trim().slice(0, longestPromptTitle)
  return customTitle || aiTitle || agentName || slug || prompt.replace(/[\ud800-\udbff]$/, '').trimEnd() || null
}

export function chooseClaudeTitle(records: readonly unknown[], slugRecords = records): string | null {
  const fold = new ClaudeTitleFold()
  for (const record of records) fold.accept(record)
  const slug = slugRecords.filter(isRecord).map(slugOf).find(Boolean) ?? null
  return titleOf({ ...fold.toState(), slug })
}

/**
 * The title that the program made of the first prompt's words; null when those were Orvane's own, told beside the
 * prompt.
 */
function slugOf({ slug }: JsonRecord): string | null {
  const text = textOf(slug)
  return text === undefined || /^(orvane-context|pasted-content)/.test(text) ? null : text
}

/** The title of a transcript. Reads only both ends of a large file, and nothing of one that is unchanged. */
export async function readTranscriptTitle(
  path: string,
  head = standardSliceBytes,
  tail = standardSliceBytes,
  known?: Stats,
): Promise<string | null> {
  const key = `${head}/${tail}`
  let cache = caches.get(key)
  if (!cache) {
    cache = createFileMetadataCache(async (file, size) => {
      if (size <= head + tail) return { title: chooseClaudeTitle(await readSlice(file, 0, size)) }
      return { title: chooseClaudeTitle(await readSlice(file, size - tail, tail), await readSlice(file, 0, head)) }
    }, mostTitles)
    caches.set(key, cache)
    if (caches.size > mostCaches) caches.delete(caches.keys().next().value!)
  }
  return (await cache(path, known).catch(() => null))?.value.title ?? null
}

export const forgetTitles = () => caches.clear()

/** Reads a part of the file as lines. A line that the slice cuts is no JSON, and so falls away. */
async function readSlice(file: FileHandle, position: number, length: number) {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position)
  return parseRecords(buffer.toString('utf8', 0, bytesRead))
}
