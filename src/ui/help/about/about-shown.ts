import { createPageValue } from '#ui/foundation/page-value.ts'

/** Whether the window shows which Orvane it is. */
export const isAboutShown = createPageValue(false)
