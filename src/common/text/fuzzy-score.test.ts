/*
 * Holds the quicker ways of matching against `scoreExact`, whose own results are pinned by the
 * first table. The fast scorer, the bounded collection of best matches and the ranking for typed
 * queries must each agree with what exact scoring of the whole list gives.
 */
import { expect, test } from 'vitest'
import { fuzzyRank, fuzzyRankTyped } from './fuzzy-rank.ts'
import { belowFloor, needleOf, scoreExact, scoreFast } from './fuzzy-score.ts'
import { FuzzyTopK } from './fuzzy-top-k.ts'

test.each([
  { query: 'abc', text: 'a/b/c.txt', indices: [0, 2, 4] },
  { query: 'abc', text: 'cba.txt', indices: undefined },
  { query: '', text: 'a', indices: undefined },
  { query: 'a', text: 'a'.repeat(1025), indices: undefined },
  { query: 'main', text: 'my/domain/main.ts', indices: [10, 11, 12, 13] },
  { query: 'F B', text: 'src/fooBar.ts', indices: [4, 7] },
  { query: 'x', text: 'İİ/x', indices: [3] },
  { query: 'sesion', text: 'Nueva sesión', indices: [6, 7, 8, 9, 10, 11] },
  { query: 'Año', text: 'ano', indices: [0, 1, 2] },
])('"$query" matches at $indices', ({ query, text, indices }) => {
  // Indices point into the text as given. Plain lower-casing makes two units of each `İ`, which
  // would move `x` from 3 to 5.
  expect(scoreExact(query, text)?.indices).toEqual(indices)
})

let seed = 7
/**
 * A seeded generator repeats the same texts in every run, so a failure can be reproduced. The
 * tests share its state: another draw in one changes the texts of those after it.
 */
const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
const randomText = (length: number, letters: string) =>
  Array.from({ length }, () => letters[random(letters.length)]).join('')

test('the fast scorer gives the exact score, and the bound never cuts off what reaches the floor', () => {
  for (let round = 0; round < 5000; round++) {
    const [query, text] = [randomText(1 + random(4), 'ab/c'), randomText(random(24), 'abcAB/._-')]
    const exact = scoreExact(query, text)?.score
    // The exact score is passed as the floor, the tightest case: a text that just reaches it must
    // still get its score.
    expect(scoreFast(query, needleOf(query), text, text.toLowerCase(), exact), `${query} in ${text}`).toBe(exact)
  }
})

test('the kept matches are the best of all, in order', () => {
  const texts = Array.from({ length: 3000 }, () => randomText(3 + random(20), 'abcd/_'))
  const top = new FuzzyTopK<number>('abc', 10)
  texts.forEach((text, index) => {
    // Asks by length first, so a wrong refusal there would show up as a missing match below.
    const score = top.couldKeep(text.length) ? top.score(text, text) : undefined
    if (score !== undefined && score !== belowFloor) top.insert(score, 0, text, index, index)
  })
  // Texts without a match sink to the end by their huge negative score. The sort is stable, so
  // equal score and length leave the earlier index first.
  const expected = texts
    .map((text, index) => ({ index, length: text.length, score: scoreExact('abc', text)?.score ?? -1e9 }))
    .sort((a, b) => b.score - a.score || a.length - b.length)
  expect(top.ranked().map(({ item }) => item)).toEqual(expected.slice(0, 10).map(({ index }) => index))
})

test('a list that is looked through while somebody types answers as it does at once', () => {
  const items = ['Cart', 'Car rental', 'Scarf', 'Tax', 'Art'].map((name) => ({ name }))
  const nameOf = ({ name }: { name: string }) => name
  // Goes through typing on, deleting, starting anew and blank queries, so that nothing remembered
  // from one query may leak into the next.
  const queries = ['', 'c', 'ca', 'car', 'cart', 'car', 'a', 'ar t', '', 'x']
  expect(queries.map((query) => fuzzyRankTyped(query, items, nameOf))).toEqual(
    queries.map((query) => fuzzyRank(query, items, nameOf)),
  )
})
