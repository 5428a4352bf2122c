/*
 * Checks how `findAt` judges one item of an answer that may hold both data and errors. Each case
 * looks up `pullRequest` below the alias `p0` and compares only the verdict. An item counts as
 * absent when null is explained by a NOT_FOUND at its own path or its parent's, or when there is
 * no error at all. Null beside other errors is unread, so that a time-out does not pass for a
 * deletion.
 */
import { expect, test } from 'vitest'
import type { GitHubAnswer } from '../model/graphql-errors.ts'
import { findAt } from './read.ts'

/**
 * Has no path, so that each case can add the one it needs and so decide what is missing.
 */
const missing = { type: 'NOT_FOUND', message: 'Could not resolve to a PullRequest' }
const timeOut = { message: 'Something went wrong while executing your query.' }
const item = { number: 1 }

// For an item that did arrive, the error's path decides. Failures inside a list, such as
// `files.nodes.0.path`, leave it found, while one at its own field `title` makes it unread.
test.each<{ name: string; answer: GitHubAnswer; is: string }>([
  { name: 'what was answered', answer: { data: { p0: { pullRequest: item } } }, is: 'found' },
  {
    name: 'an item without a reviewer that the token may not see',
    answer: {
      data: { p0: { pullRequest: item } },
      errors: [{ type: 'FORBIDDEN', message: 'No', path: ['p0', 'pullRequest', 'reviewRequests', 0] }],
    },
    is: 'found',
  },
  {
    name: 'an item with a row that failed',
    answer: {
      data: { p0: { pullRequest: item } },
      errors: [{ message: 'No', path: ['p0', 'pullRequest', 'files', 'nodes', 0, 'path'] }],
    },
    is: 'found',
  },
  {
    name: 'an item with a detail that failed',
    answer: {
      data: { p0: { pullRequest: item } },
      errors: [{ type: 'INTERNAL', message: 'No', path: ['p0', 'pullRequest', 'title'] }],
    },
    is: 'unread',
  },
  {
    name: 'an item that GitHub calls missing',
    answer: { data: { p0: { pullRequest: null } }, errors: [{ ...missing, path: ['p0', 'pullRequest'] }] },
    is: 'absent',
  },
  {
    name: 'an item of a repository that GitHub calls missing',
    answer: { data: { p0: null }, errors: [{ ...missing, path: ['p0'] }] },
    is: 'absent',
  },
  { name: 'a branch that was never there', answer: { data: { p0: { pullRequest: null } } }, is: 'absent' },
  {
    name: 'null beside a time-out that names no item',
    answer: { data: { p0: { pullRequest: null } }, errors: [timeOut] },
    is: 'unread',
  },
  {
    name: 'null, since a detail is missing',
    answer: { data: { p0: { pullRequest: null } }, errors: [{ ...missing, path: ['p0', 'pullRequest', 'author'] }] },
    is: 'unread',
  },
  {
    name: 'null beside the absence of another item',
    answer: {
      data: { p0: { pullRequest: null }, p1: null },
      errors: [
        { ...missing, path: ['p1'] },
        { ...timeOut, path: ['p0'] },
      ],
    },
    is: 'unread',
  },
  { name: 'an answer without data', answer: { data: null, errors: [missing] }, is: 'unread' },
])('$name is $is', ({ answer, is }) => expect(findAt(answer, 'p0', 'pullRequest').is).toBe(is))
