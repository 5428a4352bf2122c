/** How far a task is. */
export const taskStages = ['exploration', 'development', 'review', 'on-hold', 'later', 'done'] as const
export type TaskStage = (typeof taskStages)[number]
