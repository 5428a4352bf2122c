/*
 * Finds files that the two sides of a stop renamed differently, and has the model pick the name
 * that survives. The unmerged entries are grouped by the old name, with the help of git's rename
 * detection where more than one old name is gone, and detectRenameRename accepts a group or
 * answers undefined. An accepted RenameConflict goes to chooseRenameSurvivor, which builds the
 * prompt, calls the model and lets parseRenameChoice hold the answer to the two names on offer.
 * Nothing here changes the index or the working tree: the caller gets a name with a confidence and
 * acts on it.
 */
import { errorMessage } from '#common/text/error-message.ts'
import { textOf } from '#common/json/read.ts'
import type { UnmergedEntry } from '#backend/repos/facade/sync-ports.ts'
import type { ModelMessage, ToolModelSession } from '#backend/sync/ai/model-session.ts'
import { element, dataGuard, fileGuidanceBlock, intentElements, selectFileGuidance } from '../model/data-tags.ts'
import { callModelWithRetries } from '../model/model-calls.ts'
import { readConfidence, readJsonAnswer } from '../model/read-json-answer.ts'
import type { ConflictContext, ConflictGitPort, FileGuidance, ReportProgress, ResolverConfig } from './conflict.ts'
import { plainDiff } from './side-versions.ts'

/** A conflict in which both sides gave one file a new name, each another one. */
export interface RenameConflict {
  basePath: string
  oursPath: string
  theirsPath: string
  mode: string
}

const submoduleMode = '160000'
/**
 * Counts the first answer too, so a rejected answer gets one more chance.
 */
const maxAnswers = 2

/**
 * Reads the pattern from the index stages alone. The old name has just stage 1, our new name just
 * stage 2 and their new name just stage 3. With old.ts in stage 1, a.ts in stage 2 and b.ts in
 * stage 3, the result is old.ts as base, a.ts as ours and b.ts as theirs.
 */
export function detectRenameRename(
  entries: readonly (Pick<UnmergedEntry, 'path'> & Partial<Pick<UnmergedEntry, 'stages'>>)[],
): RenameConflict | undefined {
  const bases: string[] = []
  const destinations: { ours?: { path: string; mode: string }; theirs?: { path: string; mode: string } } = {}
  // A second name of the same side overwrites the first in `destinations`, so the object alone
  // can't show that there were too many. The count can.
  let destinationCount = 0
  for (const { path, stages } of entries) {
    if (!stages) continue
    const { stage1, stage2, stage3 } = stages
    if (stage1 && !stage2 && !stage3) bases.push(path)
    // Entries with a base, with both sides or with neither are no destination of a rename and
    // don't count.
    if (stage1 || Boolean(stage2) === Boolean(stage3)) continue
    destinationCount++
    if (stage2) destinations.ours = { path, mode: stage2 }
    else if (stage3) destinations.theirs = { path, mode: stage3 }
  }
  const { ours, theirs } = destinations
  const [basePath, ...otherBases] = bases
  // One old name and one new name per side, or no answer at all. With a third destination it would
  // be a guess which two belong together.
  if (basePath === undefined || otherBases.length > 0 || !ours || !theirs || destinationCount > 2) return undefined
  // The result carries a single mode, so both sides have to agree on it. Submodules are left out
  // because they have no file text to decide about.
  if (ours.mode !== theirs.mode || ours.mode === submoduleMode) return undefined
  return { basePath, oursPath: ours.path, theirsPath: theirs.path, mode: ours.mode }
}

/** All of a stop. Where there are several, the history of each side tells which names belong together. */
export async function findRenameConflicts(
  entries: readonly UnmergedEntry[],
  { operation, refs }: Pick<ConflictContext, 'operation' | 'refs'>,
  { git, signal }: { git: ConflictGitPort; signal: AbortSignal | undefined },
): Promise<RenameConflict[]> {
  const bases = entries.filter(({ reason }) => reason === 'both-deleted')
  // A rebase merges one commit's own change.
  const before = refs && (operation === 'merge' ? refs.base : `${refs.theirs}^`)
  // With fewer than two old names the stages are enough and git need not be asked. The same path
  // is taken without refs, where several old names then give an empty list. An undefined result
  // becomes an empty array, which `flat` drops.
  if (bases.length < 2 || !before) return [detectRenameRename(entries) ?? []].flat()
  const [ours, theirs] = [
    await readRenames(git, before, refs.ours, signal),
    await readRenames(git, before, refs.theirs, signal),
  ]
  return bases.flatMap(({ path }) => {
    // A side that has no rename for this path adds undefined, which matches no entry. The group
    // then lacks a destination and detectRenameRename turns it down, while the other groups are
    // still found.
    const names = [path, ours.get(path), theirs.get(path)]
    return detectRenameRename(entries.filter((entry) => names.includes(entry.path))) ?? []
  })
}

async function readRenames(
  git: ConflictGitPort,
  from: string,
  to: string,
  signal: AbortSignal | undefined,
): Promise<Map<string, string>> {
  const args = [...plainDiff, '--name-status', '--find-renames', '--diff-filter=R', '-z', from, to, '--']
  // For each: how alike they are, the old name, the new one.
  const fields = (await git.exec(args, { signal })).split('\0')
  // With `-z` the output is one flat run of fields, three to a rename. "R100\0a.ts\0b.ts\0" splits
  // into R100, a.ts, b.ts and an empty rest. Index 0 gives the pair a.ts to b.ts; index 3 is a
  // multiple of three as well, but has no field two places on and is dropped.
  return new Map(
    fields.flatMap((_, at): [string, string][] =>
      at % 3 === 0 && fields[at + 2] ? [[fields[at + 1]!, fields[at + 2]!]] : [],
    ),
  )
}

export interface RenameChoice {
  path: string
  confidence: number
  description?: string
}

interface ChoiceOptions {
  model: ToolModelSession
  config: ResolverConfig
  onProgress: ReportProgress
  signal: AbortSignal | undefined
}

/** Only the name is undecided; the model picks one of the two. */
export async function chooseRenameSurvivor(
  rename: RenameConflict,
  context: ConflictContext,
  { model, config, onProgress, signal }: ChoiceOptions,
): Promise<RenameChoice> {
  const { basePath, oursPath, theirsPath } = rename
  const candidates = [oursPath, theirsPath]
  // Guidance may have been written for the old name or for either new one, so all three are looked
  // up.
  const guidance = selectFileGuidance(context.fileGuidance, [basePath, ...candidates])
  const system = renameSystem(guidance)
  const messages: ModelMessage[] = [{ role: 'user', content: describeRename(rename, context, guidance) }]
  // Ends by a return or a throw. The model call stands outside the `try`, so its failure goes
  // straight to the caller and isn't mistaken for a rejected answer.
  for (let answers = 1; ; answers++) {
    const { text } = await callModelWithRetries(
      model,
      { system, messages, temperature: config.temperature, signal },
      config.modelCallTimeoutMs,
      (retry) => onProgress({ type: 'model:retry', ...retry }),
    )
    try {
      return parseRenameChoice(text, candidates)
    } catch (err) {
      if (answers === maxAnswers) throw err
      // The rejected answer stays in the conversation with the reason, so that the model can
      // correct it. An empty answer is replaced by a placeholder, which keeps the assistant's turn
      // from being blank.
      messages.push(
        { role: 'assistant', content: text || '(no answer)' },
        {
          role: 'user',
          content: `The previous response was rejected: ${errorMessage(err)}\n\nAnswer with the JSON object described above and nothing else.`,
        },
      )
    }
  }
}

/**
 * The path has to equal a candidate exactly; "./a.ts" is rejected where "a.ts" was offered. The
 * error text names the candidates because it is sent back to the model. A blank description is
 * left out of the result, so that a caller's default for it can apply.
 */
export function parseRenameChoice(text: string, candidates: readonly string[]): RenameChoice {
  const { path, confidence, description } = readJsonAnswer(text)
  if (typeof path !== 'string' || !candidates.includes(path))
    throw new Error(
      `Field "path" must be exactly one of: ${candidates.map((candidate) => `"${candidate}"`).join(', ')}.`,
    )
  const reason = textOf(description)?.trim()
  return { path, confidence: readConfidence(confidence), ...(reason && { description: reason }) }
}

/**
 * The field names in the example are the ones that parseRenameChoice reads, so the two have to
 * change together. The paragraph on guidance is there only when some was selected.
 */
const renameSystem = (guidance: readonly FileGuidance[]): string =>
  [
    'You are a git conflict resolver. You decide one thing only: which file name survives a rename/rename(1to2) conflict.',
    'Both sides renamed the same file, each to a different name. Git recorded the identical content on both sides, so only the name is undecided. The destination that you pick is kept by the merged branch. The other destination and the name before the renames are removed from the working tree and the index.',
    ...(guidance.length > 0
      ? [
          'The file-guidance block holds instructions that were selected for this rename. Respect them where they do not contradict the correctness of the code.',
        ]
      : []),
    'Decide from intent: the commit message, the pull-request description and the user guidance, where they are given, and what the paths say about the naming that the branches were converging on. User guidance may have been written for a whole operation over several files, so it counts only when it is about this file or this rename.',
    'Answer with one JSON object:\n```json\n{"path": "src/new-name.ts", "confidence": 0.9, "description": "The branch moves all helpers to src."}\n```',
    [
      'Rules:',
      '- "path" is copied verbatim from one of the two candidate paths. It is never the base-path, and never a name that is not offered.',
      '- "confidence" is a number from 0 to 1. 1 means that one name is clearly the intended one; 0.5 means that the two are near-equivalent and the choice is arbitrary.',
      '- "description" is one or two sentences on why that name wins.',
      '- The answer is the JSON object alone, with no prose before or after it.',
    ].join('\n'),
  ].join('\n\n')

/**
 * The element names `base-path` and `candidate` are the ones that the system prompt refers to.
 * Without refs the labels fall back to the plain names of the sides.
 */
const describeRename = (
  { basePath, oursPath, theirsPath }: RenameConflict,
  context: ConflictContext,
  guidance: readonly FileGuidance[],
): string =>
  [
    dataGuard('source code from a git repository'),
    '',
    '<rename-conflict>',
    ...intentElements(context, 'file'),
    ...fileGuidanceBlock(guidance),
    element('base-path', basePath),
    element('candidate', oursPath, { side: 'ours', label: context.refs?.ours ?? 'ours' }),
    element('candidate', theirsPath, { side: 'theirs', label: context.refs?.theirs ?? 'theirs' }),
    '</rename-conflict>',
  ].join('\n')
