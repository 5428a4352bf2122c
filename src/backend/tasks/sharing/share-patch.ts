/** Packs a shared task as a git patch that adds one file, because the service stores patches. */
import { hash } from 'node:crypto'
import { parseJson } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { isSha256 } from '#common/sharing/share-link.ts'
import { maxSharePatchBytes } from '#common/sharing/task-share.ts'
import { checkBundle, type TaskShareBundle } from './bundle.ts'
import { damagedShare, TaskShareError } from './share-errors.ts'

const bundlePath = '.orvane/task-share.json'
const maxDepth = 8
const invalidJson = 'Task share bundle JSON is invalid'

const headLines = (blobId: string, lineCount: number) => [
  `diff --git a/${bundlePath} b/${bundlePath}`,
  'new file mode 100644',
  `index ${'0'.repeat(40)}..${blobId}`,
  '--- /dev/null',
  `+++ b/${bundlePath}`,
  `@@ -0,0 +1,${lineCount} @@`,
]

const blobIdOf = (content: string) => hash('sha1', `blob ${Buffer.byteLength(content)}\0${content}`)
const tooLarge = () => new TaskShareError('Task share patch exceeds the size limit', 'too-large')

function overLimits(place: string): Error {
  const message = `This task has too many notes, links or repositories to share, or a note is too long (${place}).`
  return new CodedError('over-limits', message, { kind: 'invalid' })
}

export function encodeTaskSharePatch(bundle: TaskShareBundle): { patch: string; sha256: string } {
  const text = JSON.stringify(checkBundle(bundle, overLimits), null, 1)
  const lines = text.split('\n').map((line) => `+${line}`)
  const patch = `${[...headLines(blobIdOf(`${text}\n`), lines.length), ...lines].join('\n')}\n`
  if (Buffer.byteLength(patch) > maxSharePatchBytes) throw tooLarge()
  return { patch, sha256: hash('sha256', patch) }
}

export function decodeTaskSharePatch(patch: unknown, sha256: string): TaskShareBundle {
  if (typeof patch !== 'string' || Buffer.byteLength(patch) > maxSharePatchBytes) throw tooLarge()
  if (!isSha256(sha256) || hash('sha256', patch) !== sha256.toLowerCase()) {
    throw damagedShare('Task share patch SHA-256 does not match')
  }
  if (!patch.endsWith('\n') || patch.includes('\r')) throw damagedShare('Task share patch has invalid line endings')

  const lines = patch.slice(0, -1).split('\n')
  const expected = headLines('', 0)
  if (lines.length < 7 || [0, 1, 3, 4].some((at) => lines[at] !== expected[at])) {
    throw damagedShare('Task share patch is not the expected single-file addition')
  }
  const [, blobId] = /^index 0{40}\.\.([\da-f]{40})$/.exec(lines[2]!) ?? []
  const [, count] = /^@@ -0,0 \+1,(\d+) @@$/.exec(lines[5]!) ?? []
  if (!blobId || !count) throw damagedShare('Task share patch has invalid Git metadata')
  const added = lines.slice(6)
  if (Number(count) !== added.length) throw damagedShare('Task share patch has an invalid hunk')
  if (added.some((line) => !line.startsWith('+'))) throw damagedShare('Task share patch contains a non-addition entry')

  const content = `${added.map((line) => line.slice(1)).join('\n')}\n`
  if (blobIdOf(content) !== blobId) throw damagedShare('Task share patch Git blob hash does not match')
  checkShareJsonNesting(content)
  const value = parseJson(content)
  if (value === undefined) throw damagedShare(invalidJson)
  return checkBundle(value)
}

/** Checks how deeply a text is nested before it is parsed. A deeply nested one would exhaust the parser. */
export function checkShareJsonNesting(text: string): void {
  let depth = 0
  let isInString = false
  for (let at = 0; at < text.length; at++) {
    const character = text[at]
    if (character === '"') isInString = !isInString
    else if (isInString) at += character === '\\' ? 1 : 0
    else if (character === '{' || character === '[') depth++
    else if (character === '}' || character === ']') depth--
    if (depth > maxDepth) throw damagedShare('Task share bundle JSON exceeds the nesting limit')
    if (depth < 0) throw damagedShare(invalidJson)
  }
  if (isInString || depth !== 0) throw damagedShare(invalidJson)
}
