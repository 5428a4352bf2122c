/*
 * Turns a problem found in a task query into the text that its reader sees. `explainProblem` sends
 * each problem to one of three explainers by its shape and kind, and the one for qualifiers hands
 * unknown words on to a fourth. The context supplies the segment, whose vocabulary decides which
 * words a sentence offers.
 */
import { providerNames } from '#common/providers/provider-ids.ts'
import type { StructureProblem } from './analyse-group.ts'
import type { TaskQueryContext } from './context.ts'
import type { QualifierProblem, SearchInProblem, TaskQueryProblem } from './problems.ts'
import { wordsOf } from './resolve.ts'
import { quote } from './tokenize.ts'
import { findFacet, todoFields, vocabularies } from './vocabulary.ts'

const maxListedWords = 10

/** One sentence on what happened and what to write instead. `place` names where the reader finds the words of a facet. */
export function explainProblem(problem: TaskQueryProblem, context: TaskQueryContext, place: string): string {
  // Structure problems carry no `value`, and that alone tells them from the rest. Giving their
  // type such a field would send them to the wrong explainer.
  if (!('value' in problem)) return explainQueryProblem(problem)
  // The four kinds listed narrow the type to `SearchInProblem`, and whatever else comes is taken
  // for a qualifier problem. A new kind about `in:` therefore has to be added to this list.
  switch (problem.kind) {
    case 'inNegated':
    case 'inUnknownSource':
    case 'inOnTodo':
    case 'inInGroup':
      return explainSearchInProblem(problem, context)
    default:
      return explainQualifierProblem(problem, context, place)
  }
}

function explainQueryProblem({ kind, andInside, andOutside, unnested, commaForm }: StructureProblem): string {
  switch (kind) {
    case 'orNeedsParens':
    case 'orSideNeedsParens': {
      // Two forms give `Write A or B.` with the outer form first, one gives `Write A.`, and none
      // gives the general advice. A group with several kinds of problems comes without forms, so
      // the last case is a regular one.
      const forms = [andOutside, andInside].filter(Boolean).join(' or ')
      const advice = forms
        ? `Write ${forms}.`
        : 'Put the OR and its filters in parentheses, and search text outside them.'
      return `OR needs parentheses here, so the OR was read as search text and the filters as plain AND. ${advice}`
    }
    case 'orDangling':
      return 'OR needs a filter on each side, so it was read as search text.'
    case 'parenUnmatched':
      return 'A parenthesis has no match, so it was read as search text.'
    case 'parenTooDeep':
      // The rewrite is added when the analysis found one; otherwise the text ends after the
      // explanation.
      return `Parentheses nest only as a group holding sides, so the OR was read as search text and the filters as plain AND.${unnested ? ` Write ${unnested}, which drops the parentheses that change nothing.` : ''}`
    case 'textInGroup':
      return 'Search text cannot go inside parentheses; write it outside, where it applies to the whole query.'
    case 'andSameKey':
      // `commaForm` goes in unchecked, so whoever reports this kind has to set it.
      return `Values of one key match any of them, so these filters mean either, and an AND between them was read as search text. Write ${commaForm} for either.`
    case 'andDangling':
      return 'AND needs a filter on each side, so it was read as search text.'
  }
}

function explainSearchInProblem({ kind, value }: SearchInProblem, { segment }: TaskQueryContext): string {
  switch (kind) {
    case 'inUnknownSource':
      return `in: takes ${vocabularies[segment].sources.join(', ')}, so ${quote(value)} was read as search text.`
    case 'inNegated':
      return `in: takes no sign, so it was read as search text. Write in:name to search ${segment === 'sessions' ? 'session' : 'task'} names only.`
    case 'inInGroup':
      return 'in: cannot go inside an OR group, so it was left out. Write it outside, where it applies to the whole search.'
    case 'inOnTodo':
      return 'in: applies only to Tasks views, so it was left out.'
  }
}

/**
 * The wording has to match what became of the filter: some were read as search text, one for an
 * unknown repository or group matches nothing, and contradictory ones were left out.
 */
function explainQualifierProblem(problem: QualifierProblem, context: TaskQueryContext, place: string): string {
  const { kind, value, facet, provider } = problem
  const { is, no } = vocabularies[context.segment]
  // `heads` brings its own verb, as in `is: takes` and `no: and has: take`, so that the sentence
  // agrees in number.
  const notAWord = (heads: string, words: Iterable<string>) =>
    `${quote(value)} is not a word ${heads}, so it was read as search text. Pass one of ${[...words].join(', ')}.`
  switch (kind) {
    case 'unknownWord':
      return explainUnknownWord(problem, context, place)
    case 'unknownState':
      return notAWord('is: takes', Object.keys(is))
    case 'unknownAbsence':
      return notAWord('no: and has: take', Object.keys(no))
    case 'unknownTodoAbsence':
      // `keys()` gives an iterator here, which has to be spread into an array before it can be
      // joined.
      return `The to-do list knows no ${quote(value)}, so it was read as search text. Write no: or has: with one of ${[...todoFields.keys()].join(', ')}, such as no:assignee@github.`
    case 'unscopedAbsence':
      return `${quote(value)} needs a provider, so it was read as search text. Name one behind an at sign, such as no:assignee@github.`
    case 'presenceNeverKnown':
      // This kind has to come with a provider; the assertion satisfies the type checker and tests
      // nothing at run time.
      return `${providerNames[provider!]} never reports an item's ${facet}, so this filter can tell nothing there.`
    case 'unknownRepo':
      return `No repository is known as ${quote(value)}, so no task matches it.`
    case 'unknownGroup':
      return `No task group is named ${quote(value)}, so nothing matches it.`
    case 'contradiction':
      return `${value} is both asked for and excluded, so both were left out.`
    case 'groupDropped':
      return `${value} is both asked for and excluded on one side of an OR, so both were left out of that side.`
  }
}

function explainUnknownWord({ value, facet }: QualifierProblem, context: TaskQueryContext, place: string): string {
  // Both assertions rest on the reporter of the problem: the facet must be set and known to this
  // segment, or reading `head` below throws.
  const definition = findFacet(context.segment, facet!)!
  // A facet may have no list of words. It then counts as empty, which leads to the pointer to
  // `place` at the end.
  const words = wordsOf(definition, context) ?? []
  const lead = `${quote(value)} is not a word ${definition.head}: takes, so it was read as search text.`
  // Agents and terminals are answered before the length of the list is looked at, so their advice
  // stays the same however many words there are.
  if (facet === 'agent') return `${lead} Find the agent ids with agent_list.`
  if (facet === 'terminal') return `${lead} Write has:terminal or no:terminal.`
  // One to ten words are spelled out. With none, or with eleven, the text names `place` instead.
  return words.length > 0 && words.length <= maxListedWords
    ? `${lead} Pass one of ${words.join(', ')}.`
    : `${lead} ${place} lists the words it takes.`
}
