/*
 * Checks that lookups made in the same turn are gathered into requests of at most 64 paths, and
 * that a failed request answers null instead of throwing.
 */
import { expect, test } from 'vitest'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { confirmPath } from './confirm-path.ts'

test('the files that a message names are looked up together', async () => {
  const asked: number[] = []
  const statPaths = async (paths: string[], folder?: string) => {
    asked.push(paths.length)
    if (asked.length > 3) throw new Error('No connection')
    return paths.map((path) => ({
      path,
      exists: !path.endsWith('9'),
      kind: path.endsWith('9') ? undefined : ('file' as const),
      resolvedPath: `${folder}/${path}`,
    }))
  }
  const client = fakeClient({ app: { statPaths } })
  const names = Array.from({ length: 130 }, (_, index) => `${index}`)
  // `0` is asked for twice, so 131 calls share 130 paths: 64 + 64 + 2.
  const answers = await Promise.all([...names, '0'].map((name) => confirmPath(client, '/work', name)))
  expect(asked).toEqual([64, 64, 2])
  expect([answers[0], answers[9], answers[130]]).toEqual(['/work/0', null, '/work/0'])
  // This is the fourth request, which the fake rejects. The earlier answer for `0` isn't reused.
  expect(await confirmPath(client, '/work', '0')).toBeNull()
})
