/*
 * Mounts the link opener with one held file, a stubbed lookup and a spy, then calls the returned
 * function as clicks would. The held path is '/linked/plan.md' but is located at '/real/plan.md',
 * so a match has to go through located paths.
 */
import { expect, test, vi } from 'vitest'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { FileLocation } from '#contract/requests/directories.ts'
import { renderView, sessionOf } from '#ui/session/view/testing/test-view.tsx'
import type { OpenInPage } from '#ui/session/transcript/rows/content/files/open-in-page.ts'
import { useTaskLinkOpener } from './use-task-link-opener.ts'

const plan: TaskResourceRecord = {
  kind: 'file',
  id: 'plan',
  taskId: 'task',
  resourceId: 'plan',
  path: '/linked/plan.md',
  name: 'plan.md',
  description: null,
  onDisk: true,
  owned: false,
  mimeType: 'text/markdown',
  sizeBytes: 4,
  addedAt: '2026-03-01T10:00:00.000Z',
  bindingState: 'live',
  bindingStateAt: null,
}

test('a file that the task holds opens in the page, under whichever path a text names it, and only for the last click', async () => {
  // Stays pending until the test resolves it, so that a later click can finish first.
  const slow = Promise.withResolvers<FileLocation>()
  const places: Record<string, FileLocation | Promise<FileLocation>> = {
    '/linked/plan.md': { path: '/real/plan.md', exists: true, kind: 'file' },
    '/real/plan.md': { path: '/real/plan.md', exists: true, kind: 'file' },
    '/real/other.md': { path: '/real/other.md', exists: true, kind: 'file' },
    '/slow/plan.md': slow.promise,
  }
  const opened = vi.fn<(id: string) => void>()
  let openLink: OpenInPage | undefined
  function Page() {
    openLink = useTaskLinkOpener([plan], ({ id }) => opened(id))
    return null
  }
  await renderView({
    session: sessionOf(),
    app: {
      locateFile: async (path: string) => {
        const place = places[path]
        // '/nowhere' ends here: the opener has to turn the rejection into false.
        if (!place) throw new Error('No such place')
        return place
      },
    },
    draw: () => <Page />,
  })
  await expect(openLink!({ path: '/real/other.md' })).resolves.toBe(false)
  await expect(openLink!({ path: '/nowhere' })).resolves.toBe(false)
  expect(opened).not.toHaveBeenCalled()

  // The two calls above took the opener's counter to 2, so this click is 3 and the next is 4. Once
  // its lookup ends, 3 is no longer the newest: it resolves true without opening, and the spy
  // keeps its single call.
  const first = openLink!({ path: '/slow/plan.md' })
  await expect(openLink!({ path: '/real/plan.md' })).resolves.toBe(true)
  slow.resolve({ path: '/real/plan.md', exists: true, kind: 'file' })
  await expect(first).resolves.toBe(true)
  expect(opened.mock.calls).toEqual([['plan']])
})
