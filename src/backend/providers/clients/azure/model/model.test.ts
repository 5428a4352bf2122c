/*
 * Checks the pure functions that read Azure DevOps dates, rich text, field catalogues and work
 * items, without any request. The tables pair accepted input with near misses, so that a loosened
 * pattern or a dropped check fails a named case.
 */
import { expect, test } from 'vitest'
import { parseAzureUtcDate } from './dates.ts'
import { hasMeaningfulHtml, selectAzureHtmlFields } from './descriptions.ts'
import { toAzureWorkItemEtagFields, toAzureWorkItemRecord } from './work-items.ts'

// 2000 is a leap year because 400 divides it, and 1900 is not, as only 100 does. A fraction may
// have up to seven digits, so eight fail, as does any zone but `Z`.
test.each([
  ['2024-02-29T00:00:00Z', true],
  ['2000-02-29T23:59:59.1234567Z', true],
  ['2023-02-29T00:00:00Z', false],
  ['1900-02-29T00:00:00Z', false],
  ['2024-13-01T00:00:00Z', false],
  ['2024-01-01T24:00:00Z', false],
  ['2024-01-01T00:00:00.12345678Z', false],
  ['2024-01-01T00:00:00+02:00', false],
  ['2024-01-01T00:00:00', false],
])('%s is a date: %s', (text, isDate) => {
  expect(parseAzureUtcDate(text) !== null).toBe(isDate)
})

// Unclosed comments and scripts are cut through to the end of the text, so the image inside the
// comment doesn't count. An image alone is content, even without text.
test.each([
  ['<p>&nbsp;\u200B&#x00A0;&#08203;</p>', false],
  ['<div><br></div><!-- <img src=x> unclosed', false],
  ['<style>p { color: red }</style><script>unclosed', false],
  ['<img src="screenshot.png">', true],
  ['<p>a &lt; b</p>', true],
])('%s says something: %s', (html, expected) => {
  expect(hasMeaningfulHtml(html)).toBe(expected)
})

// The entries carry no `name`, so each reference name serves as the name and can be compared
// below.
test("the catalogue's rich-text fields come once each, the product's own first", () => {
  const field = (referenceName: string, type = 'html') => ({ referenceName, type })
  const names = [
    'Custom.Notes',
    'System.History',
    'Microsoft.VSTS.TCM.Steps',
    'Microsoft.VSTS.TCM.ReproSteps',
    'Custom.Notes',
  ]
  const value = [
    ...names.map((name) => field(name)),
    field('System.Description', 'HTML'),
    field('System.Title', 'string'),
  ]
  // The ranks are 0 for the description, 1 for the repro steps and 5 for the custom field: four
  // preferred fields, plus one for a name outside the product's prefixes.
  expect(selectAzureHtmlFields({ value }).map(({ name }) => name)).toEqual([
    'System.Description',
    'Microsoft.VSTS.TCM.ReproSteps',
    'Custom.Notes',
  ])
})

/**
 * The given fields are spread last, so a test can override a valid default to break just that one.
 */
const workItem = (fields: object, id = 7) => ({
  id,
  fields: {
    'System.Title': 'Crash',
    'System.CreatedDate': '2026-01-01T00:00:00Z',
    'System.TeamProject': 'Web',
    ...fields,
  },
})

// A bare name fills id, name and username alike, a blank id leaves no assignee, and a count sent
// as text is not converted.
test('a work item of an old server is read as far as it can be trusted', () => {
  const fields = {
    'System.CreatedBy': 'CORP\\ada',
    'System.AssignedTo': { id: '  ' },
    'System.CommentCount': '5',
    'System.Tags': 'a; b',
    'System.IterationPath': 'Web\\2026\\Sprint 3',
  }
  expect(toAzureWorkItemRecord(workItem(fields), 'acme', 'Web')).toMatchObject({
    author: { id: 'CORP\\ada', name: 'CORP\\ada', username: 'CORP\\ada' },
    assignees: [],
    commentCount: null,
    labels: [{ name: 'a' }, { name: 'b' }],
    iteration: { name: 'Sprint 3' },
  })
})

test.each([workItem({ 'System.Title': '   ' }), workItem({ 'System.CreatedDate': 'yesterday' }), workItem({}, 0)])(
  'a malformed work item is no record',
  (malformed) => expect(toAzureWorkItemRecord(malformed, 'acme', 'Web')).toBeUndefined(),
)

test('the state category outweighs the closing date, which decides without one', () => {
  const dates = {
    'System.ChangedDate': '2026-01-02T00:00:00Z',
    'Microsoft.VSTS.Common.ClosedDate': '2026-01-02T00:00:00Z',
  }
  // Passing 'web' for a work item of 'Web' also shows that the project check ignores case; the
  // last expectation shows that another project throws.
  expect(toAzureWorkItemEtagFields(workItem(dates), 'web', 'IN_PROGRESS').state).toBe('opened')
  expect(toAzureWorkItemEtagFields(workItem(dates), 'web', undefined).state).toBe('closed')
  expect(() => toAzureWorkItemEtagFields(workItem(dates), 'Beta', undefined)).toThrow("is in project 'Web', not 'Beta'")
})
