/*
 * Defines the tools that a model may call and runs the calls it makes. createGitLookUps ties each
 * tool to a git read, turning loose JSON arguments into typed ones on the way. answerToolCall
 * finds the tool by name and makes a string of whatever happens, except for a cancellation, which
 * it throws on to end the conversation.
 */
import { isCancellation } from '#common/async/cancellation.ts'
import { finiteNumberOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { ModelTool, ToolCall } from '#backend/sync/ai/model-session.ts'
import type { ConflictGitPort, SideRevisions } from '../conflicts/conflict.ts'
import { blameLines, listUnmergedEntries, logCommits, readFileAtRef } from './git-reads.ts'

/** What the model may call, and what that answers. */
export interface LookUp extends ModelTool {
  answer(args: JsonRecord, signal: AbortSignal | undefined): Promise<string>
}

/**
 * Builds the JSON schema for a tool's arguments; names not listed as required may be left out.
 */
const parameters = (
  properties: Record<string, { type: 'string' | 'integer'; description?: string }>,
  ...required: string[]
) => ({
  type: 'object',
  properties,
  required,
})

const lineRange = { startLine: { type: 'integer' }, endLine: { type: 'integer' } } as const

/** Read-only questions about the repository. */
export function createGitLookUps(git: ConflictGitPort, refs: SideRevisions | undefined): LookUp[] {
  const revision = {
    type: 'string',
    description: refs ? '"ours", "theirs", "base", or any other revision. Default: "ours".' : 'Default: "HEAD".',
  } as const
  // Maps the names of the sides to their revisions and passes any other name to git as it stands.
  // With refs, no name means ours. Without refs, "theirs" and "base" fall back to HEAD, as does a
  // missing name.
  const revisionOf = (value: unknown) => {
    const name = textOf(value)
    if (refs && (name === undefined || name === 'ours')) return refs.ours
    return (name === 'theirs' || name === 'base' ? refs?.[name] : name) ?? 'HEAD'
  }
  // The schema asks for integers, but a model may send something else, so the values are read
  // again here.
  const rangeOf = ({ startLine, endLine }: JsonRecord) => ({
    startLine: finiteNumberOf(startLine),
    endLine: finiteNumberOf(endLine),
  })
  // Throws rather than returning a message; answerToolCall turns that into a "Failed:" answer, so
  // the model learns what to add.
  const requirePath = ({ path }: JsonRecord) => {
    if (typeof path === 'string' && path !== '') return path
    throw new Error('"path" is missing.')
  }
  return [
    {
      name: 'read_file',
      description: 'Reads a file, or some of its lines, as it was in a revision.',
      parameters: parameters({ path: { type: 'string' }, revision, ...lineRange }, 'path'),
      answer: async (args, signal) =>
        readFileAtRef(git, revisionOf(args.revision), requirePath(args), { ...rangeOf(args), signal }),
    },
    {
      name: 'blame_lines',
      description: 'Tells which commits last changed the lines of a file.',
      parameters: parameters({ path: { type: 'string' }, revision, ...lineRange }, 'path'),
      answer: async (args, signal) =>
        blameLines(git, requirePath(args), { ...rangeOf(args), ref: revisionOf(args.revision), signal }),
    },
    {
      name: 'list_commits',
      description: 'Lists commits, the latest first, as far as the revision or range reaches.',
      parameters: parameters({ path: { type: 'string' }, revision, maxCount: { type: 'integer' } }),
      // Without a path the log covers the whole repository, so unlike the two tools above this one
      // doesn't require it.
      answer: (args, signal) =>
        logCommits(git, {
          ref: revisionOf(args.revision),
          path: textOf(args.path),
          maxCount: finiteNumberOf(args.maxCount),
          signal,
        }),
    },
    {
      name: 'list_conflicts',
      description: 'Lists the paths that are in conflict, and how.',
      parameters: parameters({}),
      answer: async (_, signal) => JSON.stringify(await listUnmergedEntries(git, { signal })),
    },
  ]
}

/** What can't be answered is told to the model, which may ask for something else. */
export async function answerToolCall(
  lookUps: readonly LookUp[],
  { name, arguments: args }: ToolCall,
  signal: AbortSignal | undefined,
): Promise<string> {
  const lookUp = lookUps.find((candidate) => candidate.name === name)
  if (!lookUp) return `There is no tool "${name}".`
  // Comes before the call because the tools take fields from the arguments at once.
  if (!args) return 'The arguments must be a JSON object.'
  try {
    // The await has to stay inside the try, or a rejected read would pass the catch below. An
    // empty result, such as a log without commits, becomes words, so the model doesn't get an
    // empty message.
    return (await lookUp.answer(args, signal)) || '(no output)'
  } catch (err) {
    // An aborted signal counts even if the error itself looks like a plain failure; otherwise the
    // conversation would go on after its caller gave up.
    if (isCancellation(err) || signal?.aborted) throw err
    return `Failed: ${errorMessage(err)}`
  }
}
