// Changes of a queue of prompts, for the setter of a state.

export const withPrompt =
  <Prompt extends { id: string }>(prompt: Prompt) =>
  (queue: readonly Prompt[]): readonly Prompt[] =>
    queue.some(({ id }) => id === prompt.id) ? queue : [...queue, prompt]

export const withoutPrompt =
  (id: string) =>
  <Prompt extends { id: string }>(queue: readonly Prompt[]): readonly Prompt[] =>
    queue.filter((prompt) => prompt.id !== id)
