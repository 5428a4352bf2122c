/** The steps of the guide, in their order. */
export const GetStartedStepOrder = ['machines', 'agents', 'repos', 'import', 'theme'] as const
export type GetStartedStep = (typeof GetStartedStepOrder)[number]

export const isStep = (value: unknown): value is GetStartedStep => GetStartedStepOrder.some((step) => step === value)

/** What there is nothing to choose from, asks nothing. */
export interface GuideOffers {
  /** There is more than one computer to work on. */
  machines: boolean
  import: boolean
}

export const offeredSteps = (offers: GuideOffers): readonly GetStartedStep[] =>
  GetStartedStepOrder.filter((step) => (step === 'machines' || step === 'import' ? offers[step] : true))
