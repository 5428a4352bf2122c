/*
 * Keeps a valid `step` from the address and drops everything else, so the page falls back to the
 * stored step.
 */
import type { JsonRecord } from '#common/json/read.ts'
import { isStep, type GetStartedStep } from './steps.ts'

interface GetStartedSearch {
  step?: GetStartedStep
}

declare module '#ui/foundation/routes/page-directory.ts' {
  interface PageSearches {
    'get-started': GetStartedSearch
  }
}

export default ({ step }: JsonRecord): GetStartedSearch => (isStep(step) ? { step } : {})
