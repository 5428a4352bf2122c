/*
 * Lets a prompt's text be replaced only if it is still the text that the edit was based on. A
 * caller can check an edit first, ask the user, and then update. Both steps read the current list.
 */
import type { PromptPreset } from '#contract/prompts/presets.ts'

export interface ActionPromptEdit {
  actionId: string
  prompt: string
  /** The prompt that the edit replaces. */
  previousPrompt: string
}

export type ActionEditOutcome =
  | { status: 'changed' | 'unchanged'; id: string; title: string }
  | { status: 'refused'; reason: string }

/** The person's saved prompts. Agents can change their text, and nothing else. */
export interface ActionsToolsPort {
  list(): PromptPreset[]
  check(edit: ActionPromptEdit): ActionEditOutcome
  update(edit: ActionPromptEdit): ActionEditOutcome
}

export function createActionsToolsPort(actions: {
  list(): PromptPreset[]
  save(definition: PromptPreset): unknown
}): ActionsToolsPort {
  const find = (actionId: string) => actions.list().find(({ id }) => id === actionId)

  function check({ actionId: id, prompt, previousPrompt }: ActionPromptEdit): ActionEditOutcome {
    const action = find(id)
    if (!action) return { status: 'refused', reason: `No action has the id ${id}. Pass an id from action_list.` }
    const { title, content } = action
    // Tested before previousPrompt, so repeating an edit that was already saved gives unchanged
    // and not a refusal.
    if (content === prompt) return { status: 'unchanged', id, title }
    if (content === previousPrompt) return { status: 'changed', id, title }
    const reason = `The prompt of "${title}" changed since the user was asked, so it was left as it is.`
    return { status: 'refused', reason }
  }

  return {
    list: () => actions.list(),
    check,
    update(edit) {
      // Checks again at the moment of saving, so a prompt changed since an earlier check is
      // refused and not overwritten. The spread keeps the action's other fields as they are.
      const outcome = check(edit)
      if (outcome.status === 'changed') actions.save({ ...find(edit.actionId)!, content: edit.prompt })
      return outcome
    },
  }
}
