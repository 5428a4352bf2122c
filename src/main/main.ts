import { pagesFolder } from '#server/pages-folder.ts'
import { startPagesServer } from '#server/pages-server.ts'

/** Orvane on the desktop. */
const server = await startPagesServer({ folder: pagesFolder, port: 0 })
console.log(`Orvane has no window yet. Open this address in a browser; it works once:\n${server.signInAddress}`)
