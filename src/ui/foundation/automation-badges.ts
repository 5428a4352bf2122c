import { createPageValue } from './page-value.ts'

/** What the top bar says of automations, as they were counted last. */
export const automationBadges = createPageValue({ needsYou: 0, unread: 0 })
