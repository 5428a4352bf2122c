const marked = /<pasted_content( [^>]*)>\n([^]*?)\n<\/pasted_content\1>/g

/** Claude Code's own terminal marks a longer text that was pasted, and Orvane pastes each prompt that it gives it there. */
export function withoutPasteMarks(prompt: string): string {
  const text = prompt.replace(marked, '$2')
  return text === prompt ? prompt : text.trim()
}
