import { createInterface } from 'node:readline'
import type { HelperOrder, HelperReport } from '../helper-link.ts'

/** Stands in for the helper of macOS or Windows: it uses everything that it is told of at once. */
const report = (what: HelperReport) => console.log(JSON.stringify(what))

console.log('A line that is no report.')
createInterface(process.stdin).on('line', (line) => {
  const order = JSON.parse(line) as HelperOrder
  if (order.part === 'tray' && order.toolTip === 'die') process.exit(3)
  if (order.part === 'tray') report({ event: 'click' })
  if (order.part === 'menu') report({ event: 'chosen', id: order.items.at(-1)!.items[0]!.id })
  if (order.part === 'hotkeys') {
    const free = order.keys.filter(({ key }) => key !== 't').map(({ id }) => id)
    report({ event: 'held', ids: free })
    for (const id of free) report({ event: 'pressed', id })
  }
})
