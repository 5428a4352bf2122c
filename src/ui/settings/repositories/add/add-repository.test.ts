/*
 * Checks the add-repository reducer and its helpers without rendering anything. States are built
 * by sending events through the reducer, so each test starts from one that the form can really
 * reach. The cases cover what survives a failed submit or a late answer, and when a card may be
 * added.
 */
import { expect, test } from 'vitest'
import type { CloneTargetStatus, RepoFacts } from '#common/repositories/catalog.ts'
import {
  addRepositoryReducer,
  canSubmitAddRepository,
  emptySource,
  ownPrefixOf,
  type AddRepositoryEvent,
  type AddRepositoryState,
} from './add-repository.ts'

const facts: RepoFacts = {
  name: 'shop',
  branchNames: ['main', 'ana'],
  branchCount: 2,
  provider: null,
  defaultBranch: 'main',
  description: 'A shop',
  descriptionOrigin: 'readme',
}
const local = { kind: 'local', rootPath: '/code/shop', alreadyTracked: false, facts } as const
const clone = { kind: 'clone', url: 'https://example.com/shop.git', cloneParent: '/code', facts } as const
/**
 * Folds the events in order, beginning at the empty source.
 */
const run = (...events: AddRepositoryEvent[]): AddRepositoryState => events.reduce(addRepositoryReducer, emptySource)
/**
 * Both events are needed, as 'resolve' does nothing while the source is empty.
 */
const resolve = (source: string): AddRepositoryEvent[] => [{ type: 'source-changed', source }, { type: 'resolve' }]

test('a failed submit brings back all that was entered', () => {
  const entered = run(
    ...resolve('/code/shop'),
    { type: 'resolved', inspection: clone, globalPrefix: 'x/' },
    { type: 'card-changed', patch: { name: 'Shop' } },
    { type: 'clone-parent-changed', parentPath: '/elsewhere' },
  )
  // The edited parent '/elsewhere' differs from the '/code' of the inspection, so a card rebuilt
  // from the inspection would be noticed.
  const back = [{ type: 'submit' }, { type: 'submit-failed' }] as const
  expect(back.reduce(addRepositoryReducer, entered)).toEqual(entered)
  expect(entered).toMatchObject({
    values: { name: 'Shop', description: 'A shop', prefix: 'x/' },
    cloneParent: '/elsewhere',
  })
})

// ' ' trims to an empty text, which differs from 'ada/' and so stays '' instead of becoming null.
test.each([
  { text: 'ada/', own: null },
  { text: 'shop/', own: 'shop/' },
  { text: ' ', own: '' },
])('where all begin with "ada/", "$text" is kept as $own', ({ text, own }) => {
  expect(ownPrefixOf(text, 'ada/')).toBe(own)
})

test('an answer that comes late never replaces what was typed since', () => {
  const answer: AddRepositoryEvent = { type: 'resolved', inspection: local, globalPrefix: '' }
  const typed = run(...resolve('/code/shop'), { type: 'source-changed', source: '/code/blog' })
  // `toBe` asks for the same object: an event that doesn't apply must not even make a copy.
  expect(addRepositoryReducer(typed, answer)).toBe(typed)
})

test.each([
  ['missing', 'missing'],
  ['empty', null],
] as const)('a source that is %s is told as %s and stays', (reason, error) => {
  const state = run(...resolve('/nowhere'), {
    type: 'resolved',
    inspection: { kind: 'invalid', reason },
    globalPrefix: '',
  })
  expect(state).toEqual({ step: 'source', source: '/nowhere', error })
})

/**
 * The cast lets a case name only the properties that matter to it.
 */
const target = (status: object) => ({ target: '/code/shop', ...status }) as CloneTargetStatus
test.each([
  ['a repository that is there', clone, '', undefined, true],
  ['one of the catalogue', { ...local, alreadyTracked: true }, '', undefined, false],
  [
    'a clone that another folder is in the way of',
    clone,
    '',
    target({ status: 'conflict', reason: 'not-empty' }),
    false,
  ],
  ['a clone that can be taken as it is', clone, '', target({ status: 'adopt' }), true],
  ['a prefix that a branch is in the way of', local, 'ana/', undefined, false],
  ['a prefix that git refuses', local, 'a b', undefined, false],
])('of %s: can be added', (_, inspection, prefix, cloneTarget, expected) => {
  // The global prefix becomes the card's prefix, so this column of the table is tested as if it
  // had been typed.
  const state = run(...resolve('x'), { type: 'resolved', inspection, globalPrefix: prefix })
  expect(canSubmitAddRepository(state, { cloneTarget })).toBe(expected)
})
