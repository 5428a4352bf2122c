/** Whether some part of a row can be seen: it may lie under its group's heading, or outside of what scrolls it. */
export function isRowVisible(element: Element): boolean {
  let { top, bottom, left, right } = element.getBoundingClientRect()
  if (right <= left || bottom <= top) return false
  const row = element.closest('[data-index]')
  const pinned = row?.parentElement?.querySelector(':scope > [data-pinned-header]')
  if (pinned && pinned !== row) top = Math.max(top, pinned.getBoundingClientRect().bottom)
  for (let around = element.parentElement; around; around = around.parentElement) {
    const { overflowX, overflowY } = getComputedStyle(around)
    if (overflowX === 'visible' && overflowY === 'visible') continue
    const box = around.getBoundingClientRect()
    top = Math.max(top, box.top)
    bottom = Math.min(bottom, box.bottom)
    left = Math.max(left, box.left)
    right = Math.min(right, box.right)
  }
  return Math.min(bottom, innerHeight) > Math.max(top, 0) && Math.min(right, innerWidth) > Math.max(left, 0)
}
