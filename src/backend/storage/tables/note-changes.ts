/** The box of a task-list item, such as `- [x]` or `2. [ ]`. */
const checkbox = /^(\s*(?:>\s*)*(?:[-*+]|\d+[.)])\s+)\[[ xX]\](?=\s|$)/gm

/** Whether two texts differ, but only in which boxes are ticked. */
export function isCheckboxOnlyChange(before: string, after: string): boolean {
  const cleared = (content: string) => content.replace(checkbox, '$1[ ]')
  return before !== after && cleared(before) === cleared(after)
}
