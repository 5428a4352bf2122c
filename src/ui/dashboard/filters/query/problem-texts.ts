/*
 * Turns a problem of a query into a translated sentence. Its kind picks the message: some are
 * fixed, some quote the value or a better form, and some list the words known at that place, taken
 * from the vocabulary of the context's segment.
 */
import { providerNames } from '#common/providers/provider-ids.ts'
import type { TaskQueryContext } from '#common/task-query/context.ts'
import type { TaskQueryProblem } from '#common/task-query/problems.ts'
import { wordsOf } from '#common/task-query/resolve.ts'
import { findFacet, todoFields, vocabularies } from '#common/task-query/vocabulary.ts'
import type { Translator } from '#contract/messages/translator.ts'

/**
 * A longer list is dropped, not cut: with 11 words the sentence names just the unknown value.
 */
const mostListedWords = 10

/** One sentence for whoever types a query: what is wrong, and what to write instead. */
export function queryProblemText(t: Translator, problem: TaskQueryProblem, context: TaskQueryContext): string {
  const { is, no, sources } = vocabularies[context.segment]
  // Not every kind of problem carries a `value`, hence the check with `in`.
  const oneOf = (words: Iterable<string>) =>
    t('dashboard.search.problem.unknownWord', {
      value: 'value' in problem ? problem.value : '',
      words: [...words].join(', '),
    })
  // There is no default case, so with strict null checks TypeScript rejects a kind that isn't
  // handled here.
  switch (problem.kind) {
    case 'orNeedsParens':
    case 'orSideNeedsParens': {
      // Either form may be missing. Two are joined as "A or B" in the user's language; with none,
      // the general sentence is used.
      const forms = [problem.andOutside, problem.andInside].filter((form) => form !== undefined)
      const list = new Intl.ListFormat(t.locale, { type: 'disjunction' })
      return forms.length > 0
        ? t('dashboard.search.problem.orNeedsParensForms', { forms: list.format(forms) })
        : t('dashboard.search.problem.orNeedsParens')
    }
    case 'orDangling':
    case 'andDangling':
    case 'parenUnmatched':
    case 'textInGroup':
    case 'parenTooDeep':
    case 'inNegated':
    case 'inOnTodo':
    case 'inInGroup':
      // The message is looked up by the kind itself, so both names must change together.
      return t(`dashboard.search.problem.${problem.kind}`)
    case 'andSameKey':
      return t('dashboard.search.problem.andSameKey', { form: problem.commaForm ?? '' })
    case 'inUnknownSource':
      return oneOf(sources)
    case 'unknownState':
      return oneOf(Object.keys(is))
    case 'unknownAbsence':
      return oneOf(Object.keys(no))
    case 'unknownTodoAbsence':
      return oneOf(todoFields.keys())
    case 'unknownWord': {
      // A facet without a list of words gives an empty one here, and so the sentence without
      // suggestions.
      const words = wordsOf(findFacet(context.segment, problem.facet!)!, context) ?? []
      return words.length > 0 && words.length <= mostListedWords
        ? oneOf(words)
        : t('dashboard.search.problem.unknownValue', { value: problem.value })
    }
    case 'presenceNeverKnown':
      return t('dashboard.search.problem.presenceNeverKnown', { provider: providerNames[problem.provider!] })
    case 'unscopedAbsence':
    case 'unknownRepo':
    case 'unknownGroup':
    case 'contradiction':
    case 'groupDropped':
      return t(`dashboard.search.problem.${problem.kind}`, { value: problem.value })
  }
}
