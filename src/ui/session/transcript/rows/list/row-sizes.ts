/** The size of a row's content box. */
interface RowSize {
  inlineSize: number
  blockSize: number
}

/** Smaller differences don't count, because browsers round sizes. */
const ROW_SIZE_TOLERANCE = 1

/** The minimum sizes of rows whose pictures aren't loaded yet. */
const locks = new WeakMap<HTMLElement, RowSize>()
let observer: ResizeObserver | undefined

/** Watches the size of a row, until the answered function is called. */
export function observeRowSizes(row: HTMLElement): () => void {
  observer ??= new ResizeObserver((changes) => {
    for (const { target, contentBoxSize } of changes) {
      const size = contentBoxSize[0]
      if (size && target instanceof HTMLElement) takeSize(target, size)
    }
  })
  observer.observe(row)
  return () => observer?.unobserve(row)
}

function takeSize(row: HTMLElement, { inlineSize, blockSize }: RowSize): void {
  const lock = locks.get(row)
  if (lock && hasOutgrown(lock, { inlineSize, blockSize })) {
    // Released in the next frame: a change of size inside the observer's call would call it again.
    requestAnimationFrame(() => releaseRow(row))
    return
  }
  if (lock) applyLock(row, { inlineSize, blockSize })
}

/**
 * Whether a row's minimum size is void: its width has changed, so that the text wraps differently, or it needs more
 * room than before.
 */
const hasOutgrown = (lock: RowSize, { inlineSize, blockSize }: RowSize) =>
  Math.abs(inlineSize - lock.inlineSize) > ROW_SIZE_TOLERANCE || blockSize > lock.blockSize + ROW_SIZE_TOLERANCE

function applyLock(row: HTMLElement, size: RowSize): void {
  locks.set(row, size)
  row.style.minHeight = `${size.blockSize}px`
}

export function releaseRow(row: HTMLElement): void {
  if (!locks.delete(row)) return
  row.style.minHeight = ''
}

/**
 * Keeps the earlier height of a row that returns to the page until its pictures are loaded. Otherwise everything around
 * it would move twice. The answered function ends that.
 */
export function lockUntilLoaded(row: HTMLElement, readBlockSize: () => number | undefined): () => void {
  const isLoading = () => [...row.querySelectorAll('img')].some((image) => !image.complete)
  // The height is read only for rows with pictures still to load, since the list lays out the whole page for it.
  const blockSize = isLoading() ? readBlockSize() : undefined
  if (blockSize === undefined) return () => {}
  applyLock(row, { inlineSize: row.clientWidth, blockSize })
  const controller = new AbortController()
  const listen = (name: string, listener: () => void) =>
    row.addEventListener(name, listener, { capture: true, signal: controller.signal })
  const release = () => {
    controller.abort()
    releaseRow(row)
  }
  const releaseWhenLoaded = () => {
    if (!isLoading()) release()
  }
  listen('load', releaseWhenLoaded)
  listen('error', releaseWhenLoaded)
  // A click may close something in the row, which then has to shrink.
  listen('click', release)
  return release
}
