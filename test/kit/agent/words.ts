/*
 * Translates a prompt into steps for `follow`. The script's own entries come first; otherwise each
 * line is read as a JSON step or matched against the table of words. The command list and the help
 * text are built from the same table, so a new entry appears in both, except that names with a
 * space are no commands.
 */
import type { AvailableCommand } from '@agentclientprotocol/sdk/unstable'
import type { AgentScript, Step } from './script.ts'

/**
 * What a person can tell the agent: each line that begins with one of these is done in its turn. A line can also hold
 * a step as JSON, as `promptOf` writes it.
 */
const words: Word[] = [
  { word: 'say', rest: 'TEXT', what: 'answers with the text', steps: (text) => [say(text)] },
  { word: 'think', rest: 'TEXT', what: 'thinks it', steps: (text) => [{ do: 'think', text, everyMs }] },
  {
    word: 'write',
    rest: 'NUMBER lines',
    what: 'writes a long answer',
    steps: (rest) => [say(longText(toNumber(rest)))],
  },
  {
    word: 'edit',
    rest: 'FILE',
    what: 'changes the file and shows the difference',
    steps: (path) => [{ do: 'edit', path }],
  },
  {
    word: 'ask to edit',
    rest: 'FILE',
    what: 'asks for permission first',
    // The empty `permission` is enough to make `runTool` ask, with its default options. The
    // sentence after it is said even when the person refuses.
    steps: (path) => [{ do: 'edit', path, permission: {} }, say('Your answer was {answer}.')],
  },
  {
    word: 'ask',
    rest: 'QUESTION? ONE, ANOTHER',
    what: 'asks a question with these answers, or with a free one',
    steps: (rest) => [question(rest), say('You answered {answer}.')],
  },
  {
    word: 'plan',
    rest: 'ONE, ANOTHER',
    what: 'makes a plan and works through it',
    steps: (rest) => [{ do: 'plan', entries: splitList(rest), everyMs: 500 }],
  },
  {
    word: 'use',
    rest: 'NUMBER tokens',
    what: 'reports that much of its context window as used',
    steps: (rest) => [{ do: 'update', update: { sessionUpdate: 'usage_update', used: toNumber(rest), size: 200_000 } }],
  },
  {
    word: 'wait',
    rest: 'SECONDS',
    what: 'takes its time',
    // "1.5" waits 1500 ms; a missing number counts as one second.
    steps: (rest) => [{ do: 'wait', ms: toNumber(rest) * 1000 }],
  },
  { word: 'fail', rest: 'TEXT', what: 'ends the turn with this error', steps: (message) => [{ do: 'fail', message }] },
  { word: 'hang', what: 'does nothing more until it is cancelled', steps: () => [{ do: 'hang' }] },
  {
    word: 'die',
    what: 'ends the program in the middle of the answer',
    steps: () => [say('I feel'), { do: 'die', code: 1 }],
  },
  { word: 'help', what: 'lists all this', steps: () => [say(help())] },
]

interface Word {
  /**
   * Must be in lower case, since `readLine` compares it with lowered text.
   */
  word: string
  /** What has to follow the word. */
  rest?: string
  what: string
  steps: (rest: string) => Step[]
}

/** Fast enough not to bore anyone, slow enough to be seen. */
const everyMs = 15

export const commands: AvailableCommand[] = words
  .filter(({ word }) => !word.includes(' '))
  .map(({ word, rest, what }) => ({ name: word, description: what, input: rest ? { hint: rest } : null }))

/** What the script has for such a prompt, or else what the prompt itself says. */
export function findSteps(prompt: string, { prompts = {}, woken }: AgentScript): Step[] {
  // Copies are returned, so a caller that changes its list leaves the script as it was.
  if (woken && prompt.trim() === '') return [...woken]
  // The first matching key wins, not the longest: with "ask" before "ask twice", the second is
  // never reached.
  const key = Object.keys(prompts).find((part) => prompt.includes(part))
  if (key !== undefined) return [...(prompts[key] ?? [])]
  // Lines without a known word are dropped as long as another line yields a step.
  const steps = prompt.split('\n').flatMap(readLine)
  return steps.length > 0 ? steps : [say(`You said: ${prompt.trim()}\n\nSay help to see what I can do.`)]
}

function readLine(line: string): Step[] {
  // `do` has to be the first member, without spaces around it, as `JSON.stringify` writes a step
  // that begins with it.
  if (/^\s*\{"do":/.test(line)) return [JSON.parse(line) as Step]
  // "/say Hi" and "Please say Hi" both become "say Hi".
  const said = line.trim().replace(/^(\/|please )/i, '')
  for (const { word, rest, steps } of longestFirst) {
    // A word with a `rest` needs a space and text after it, and one without must stand alone:
    // "hang on" is not `hang`. Only the comparison is lowered, so the text keeps its case.
    if (rest ? said.toLowerCase().startsWith(`${word} `) : said.toLowerCase() === word) {
      return steps(said.slice(word.length).trim())
    }
  }
  return []
}

/**
 * "ask to edit a.txt" also begins with "ask ", so the longer word has to be tried first. Sorting a
 * copy leaves the order of the help text alone.
 */
const longestFirst = words.toSorted((a, b) => b.word.length - a.word.length)

/**
 * The table above refers to this before it is defined, which works because its `steps` functions
 * run only after the module has loaded.
 */
const say = (text: string): Step => ({ do: 'say', text, everyMs })
const splitList = (text: string) => text.split(/\s*,\s*/).filter(Boolean)
/**
 * "12 lines" gives 12; text without a leading number, and 0 as well, give 1.
 */
const toNumber = (text: string) => Number.parseFloat(text) || 1
const help = () =>
  words.map(({ word, rest, what }) => `- \`${[word, rest].filter(Boolean).join(' ')}\` ${what}`).join('\n')

function question(text: string): Step {
  // Splits at the first question mark: "Tea? Green, Black" asks "Tea?" with two choices. Without a
  // question mark the whole text is the message, and the answer is free.
  const [, message = text, answers = ''] = /^(.*?\?)\s*(.*)$/.exec(text) ?? []
  const options = splitList(answers)
  const answer = { type: 'string' as const, title: message, ...(options.length > 0 && { enum: options }) }
  return { do: 'question', message, schema: { type: 'object', properties: { answer }, required: ['answer'] } }
}

function longText(lines: number): string {
  return Array.from(
    { length: lines },
    (_, index) => `Line ${index + 1} of ${lines}, with **some** words in it.\n\n`,
  ).join('')
}
