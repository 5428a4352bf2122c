import { useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import styles from './transcript-list.module.css'

interface GateState {
  /** Counts the mounts of the list. */
  generation: number
  loaded: boolean
}

/**
 * Mounts the list only when there is room for it, because rows that are measured in a hidden pane have the height 0.
 * Once the list has loaded, it stays mounted.
 */
export function TranscriptListGate({ children }: { children: (onLoaded: () => void) => ReactNode }) {
  const ref = useRef<HTMLDivElement>(null)
  const [isVisible, setVisible] = useState(false)
  const [{ generation, loaded }, setGate] = useState<GateState>({ generation: 0, loaded: false })

  useLayoutEffect(() => {
    const container = ref.current
    if (!container || loaded) return
    const measure = () => {
      const hasRoom = container.isConnected && container.clientWidth > 0
      setVisible(hasRoom)
      if (!hasRoom) setGate((gate) => (gate.loaded ? { generation: gate.generation + 1, loaded: false } : gate))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(container)
    return () => observer.disconnect()
  }, [loaded])

  const onLoaded = () =>
    setGate((gate) => {
      if (gate.generation !== generation) return gate
      return ref.current?.isConnected ? { generation, loaded: true } : { generation: generation + 1, loaded: false }
    })
  return (
    <div ref={ref} className={styles.gate}>
      {(isVisible || loaded) && children(onLoaded)}
    </div>
  )
}
