/** Of the guide, in their order. */
export const GetStartedStepOrder = ['agents', 'repos', 'import', 'theme'] as const
export type GetStartedStep = (typeof GetStartedStepOrder)[number]

export const isStep = (value: unknown): value is GetStartedStep => GetStartedStepOrder.some((step) => step === value)

/** What there is nothing to import from, asks nothing. */
export const offeredSteps = (withImport: boolean): readonly GetStartedStep[] =>
  GetStartedStepOrder.filter((step) => step !== 'import' || withImport)
