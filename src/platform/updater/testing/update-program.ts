import { createUpdater } from '../updater.ts'
import type { Release } from '../release.ts'

/** Updates an installation from beginning to end, and can be killed on the way: `update-program.ts RELEASE DATA-FOLDER`. */
const release = JSON.parse(process.argv[2]!) as Release
const updater = createUpdater({
  release,
  app: { path: () => process.argv[3]!, onExit() {}, relaunch() {}, switchValue: () => '' },
  feed: release.feed,
  openFetch: async () => fetch,
})
updater.autoDownload = false
if (await updater.check()) {
  await updater.download()
  console.log('downloaded')
  await updater.stage()
  console.log('staged')
  // Its killer decides whether it gets any further.
  if (process.env.TEST_STOP_STAGED) await new Promise(() => setInterval(() => {}, 1000))
  await updater.install(null)
}
console.log('done')
