import { useVirtualizer } from '@tanstack/react-virtual'
import { useRef, useState } from 'react'
import { createRoot } from 'react-dom/client'

// 2,000 rows of text below a field that chooses among them, and nothing else: what a list costs at the very least. Each row
// says the same as one of the dashboard's.

const tasks = Array.from({ length: 2000 }, (_, at) => `Task ${at}`)

function PlainList() {
  const scroller = useRef<HTMLDivElement>(null)
  const [text, setText] = useState('')
  const shown = text ? tasks.filter((task) => task.toLowerCase().includes(text.toLowerCase())) : tasks
  // oxlint-disable-next-line react/incompatible-library -- no compiler is at work here
  const virtualizer = useVirtualizer({
    count: shown.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => 50,
    overscan: 10,
  })
  return (
    <>
      <input aria-label="Find" value={text} onChange={({ target }) => setText(target.value)} />
      <div ref={scroller} data-scroller="" style={{ height: '95vh', overflow: 'auto' }}>
        <div style={{ position: 'relative', height: virtualizer.getTotalSize() }}>
          {virtualizer.getVirtualItems().map(({ key, index, start }) => (
            <div key={key} style={{ position: 'absolute', top: start, width: '100%', height: 50 }}>
              {shown[index]} <time style={{ float: 'right' }}>1m</time>
              <div>Not started · shop</div>
            </div>
          ))}
        </div>
      </div>
    </>
  )
}

createRoot(document.querySelector('#root')!).render(<PlainList />)
