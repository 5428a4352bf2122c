/** Turns free text into a name that git accepts for a branch. It may be empty. */
export function cleanBranchName(text: string): string {
  let name = text
    .trim()
    .normalize('NFC')
    .replace(/\s+/g, '-')
    .replace(/[^\p{L}\p{M}\p{Nd}_/.+@-]/gu, '')
    .replace(/\.{2,}/g, '.')
  // Each removal can lay another bare: `package.lock-` loses its dash, and then ends in `.lock`.
  for (let before = ''; name !== before;) {
    before = name
    name = name
      .split('/')
      .map((component) => component.replace(/^\.+|\.lock$|\.$/g, ''))
      .filter(Boolean)
      .join('/')
      .replace(/-{2,}/g, '-')
      .replace(/^[-/.]+|[-/.]+$/g, '')
  }
  return name === '@' ? '' : name
}
