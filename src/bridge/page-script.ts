import { createCloneText } from './clone-text.ts'
import { connectPage, pageNames, type PageSetup } from './page-channels.ts'
import { watchPage } from './page-watch.ts'

/** The text that runs in every document of a window before the page's own code. */
export function writePageScript(setup: PageSetup, bridgeScript: string): string {
  return `(() => {
const joined = (${String(connectPage)})((${String(createCloneText)})(), ${JSON.stringify(pageNames)}, ${JSON.stringify(setup)})
if (!joined) return;
(${String(watchPage)})(joined.shell);
((bridge) => {${bridgeScript}
})(joined.bridge)
})()`
}
