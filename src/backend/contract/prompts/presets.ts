/** The kinds of item that an action is offered for. */
export type ActionTarget = 'task' | 'issue' | 'pr'

/** An action: a reusable prompt that starts or steers an agent. */
export interface PromptPreset {
  /** The action's id, unique among built-in and custom actions. */
  id: string
  title: string
  /** The prompt that the agent receives. */
  content: string
  targets: readonly ActionTarget[]
  /** The agent settings that the action fixes. Empty when it takes those of the place where it runs. */
  agentConfig: Readonly<Record<string, unknown>>
}

/** The built-in actions. Users may override them, never remove them. */
export const promptPresets = [
  {
    id: 'default-plan',
    title: 'Plan',
    content:
      "Please work out a plan for this task's work. The linked issues or pull requests define the work; if nothing is linked, go by the task's own description. Start by investigating the code that is involved. Then lay out the approach you intend to take: which changes you would make, where they go, in which order, and which questions are still open. Please don't change any code yet, and wait until I confirm the plan before you start on the implementation.",
    targets: ['task', 'issue', 'pr'],
    agentConfig: {},
  },
  {
    id: 'default-implement',
    title: 'Implement',
    content:
      "Please implement this task's work. The linked issues or pull requests define the work; if nothing is linked, go by the task's own description. Study as much of the surrounding code as you need to settle on an approach, then edit the code itself rather than only proposing edits. When you are done, please finish with a summary of the changes you made.",
    targets: ['task', 'issue', 'pr'],
    agentConfig: {},
  },
  {
    id: 'default-review',
    title: 'Review',
    content:
      "Please review the changes: those of the task's linked pull request if there is one, otherwise the uncommitted changes in the worktree. Begin by finding out whether there was an earlier review: look for existing review comments and for commits that were pushed after them. If there was one, focus on what has changed since: check that the earlier remarks were dealt with, go through the newer commits, and list whatever is still open. If there was none, review the whole change. Either way, please analyse the changes, look for defects and suggest improvements.",
    targets: ['task', 'pr'],
    agentConfig: {},
  },
  {
    id: 'default-address-feedback',
    title: 'Address Feedback',
    content:
      "Please go through every comment on the task's linked pull request, one after another. Make the changes you agree with. Where a suggestion looks mistaken or unclear to you, argue against it or ask for clarification instead of accepting it uncritically. Answer each comment with what you did, and mark the comments you have handled as resolved, so that the remaining ones are easy to see.",
    targets: ['pr'],
    agentConfig: {},
  },
] as const satisfies readonly PromptPreset[]
