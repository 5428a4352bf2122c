/*
 * Follows one hook through adding, replacing and unmounting files, and checks which object URLs
 * are kept and which are revoked.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import { useAttachmentObjectUrls } from './object-urls.ts'

afterEach(() => void vi.restoreAllMocks())

test('each picture has one address for as long as it is shown', async () => {
  const revoke = vi.spyOn(URL, 'revokeObjectURL')
  const picture = (id: string) => ({ id, mimeType: 'image/png', blob: new Blob([id], { type: 'image/png' }) })
  const first = picture('a')
  const notes = { id: 'b', mimeType: 'text/plain', blob: new Blob(['notes']) }
  const { result, rerender, unmount } = await renderHook((files) => useAttachmentObjectUrls(files ?? []), {
    initialProps: [first, notes],
  })
  const before = result.current.get('a')
  expect([...result.current.keys()]).toEqual(['a'])

  await rerender([first, notes, picture('c')])
  expect(result.current.get('a')).toBe(before)
  const other = result.current.get('c')

  // The id is the same but the Blob is new, so the old address must not survive.
  await rerender([picture('a')])
  expect(result.current.get('a')).not.toBe(before)
  // Exactly two revocations: the replaced picture and the dropped one. The text file never had an
  // address.
  expect(revoke.mock.calls.flat()).toEqual([before, other])
  const last = result.current.get('a')
  await unmount()
  expect(revoke).toHaveBeenLastCalledWith(last)
})
