/*
 * Checks which responses of the 'Artifact' tool count as published, deleted, something else or
 * mere progress.
 */
import { expect, test } from 'vitest'
import { parseArtifactToolResult } from './artifact-result.ts'

const url = 'https://pages.example/1'

// A title alone proves no publishing: that takes a path or `created_from_type`, besides a web
// address.
test.each<[object, object | null]>([
  [{ artifact_delete: { deleted: true, url } }, { kind: 'deleted', url }],
  [
    { url, path: 'C:\\site\\page.html', audience: 'owner', seq: 2 },
    { kind: 'published', title: 'page.html', private: true, seq: 2 },
  ],
  [
    { url, created_from_type: true },
    { kind: 'published', title: url, createdFromType: true },
  ],
  [{ url, title: 'Only read' }, { kind: 'other' }],
  [{ url: 'javascript:alert(1)', path: 'a' }, { kind: 'other' }],
  [{ url, path: 'a', elapsedTimeSeconds: 3 }, null],
])('the result %j', (response, expected) => {
  // Wrapped in an object because `toMatchObject` doesn't accept null, which the last row expects.
  expect({ result: parseArtifactToolResult('Artifact', response) }).toMatchObject({ result: expected })
})
