import { useVirtualizer } from '@tanstack/react-virtual'
import { useRef } from 'react'
import { createRoot } from 'react-dom/client'

// 2,000 lines of text, and nothing else: what a list costs at the very least.

function PlainList() {
  const scroller = useRef<HTMLDivElement>(null)
  // oxlint-disable-next-line react/incompatible-library -- no compiler is at work here
  const virtualizer = useVirtualizer({
    count: 2000,
    getScrollElement: () => scroller.current,
    estimateSize: () => 50,
    overscan: 10,
  })
  return (
    <div ref={scroller} data-scroller="" style={{ height: '100vh', overflow: 'auto' }}>
      <div style={{ position: 'relative', height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ key, index, start }) => (
          <div key={key} style={{ position: 'absolute', top: start, height: 50 }}>
            Task {index}
          </div>
        ))}
      </div>
    </div>
  )
}

createRoot(document.querySelector('#root')!).render(<PlainList />)
