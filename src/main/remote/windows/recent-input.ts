import { recordOf } from '#common/json/read.ts'
import type { Page } from '#platform/page.ts'

/** A browser takes somebody for active this long after a key or a click. */
const activationMs = 5_000

/** Knows whether a person has just used a page. */
export interface RecentInputTracker {
  isRecent(page: Page): Promise<boolean>
  /** Forgets what the person did in the page, once it has allowed something. */
  forget(page: Page): void
}

export function createRecentInputTracker(): RecentInputTracker {
  const used = new WeakMap<Page, number>()
  return {
    async isRecent(page) {
      if (performance.now() - (used.get(page) ?? -Infinity) < activationMs) return false
      return isActivated(page)
    },
    forget: (page) => void used.set(page, performance.now()),
  }
}

/** Asks the browser in a world of its own: the page could make up the answer in its own one. */
async function isActivated({ devtools }: Page): Promise<boolean> {
  const tree = recordOf(await devtools.send('Page.getFrameTree'))
  const frameId = recordOf(recordOf(tree?.frameTree)?.frame)?.id
  const world = recordOf(await devtools.send('Page.createIsolatedWorld', { frameId, worldName: 'orvane-input' }))
  const answer = await devtools.send('Runtime.evaluate', {
    contextId: world?.executionContextId,
    expression: 'navigator.userActivation.isActive',
    returnByValue: true,
  })
  return recordOf(recordOf(answer)?.result)?.value === true
}
