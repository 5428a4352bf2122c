/** Bytes of pictures that one document holds at a time. Those that find no room wait their turn. */
export interface ImageBudget {
  /** Calls back at once, or when there is room. Answers the function that gives the bytes back. */
  reserve: (bytes: number, onGranted: () => void) => () => void
}

const totalBytes = 64 * 1024 * 1024

export function createImageBudget(limit = totalBytes): ImageBudget {
  let used = 0
  const waiting = new Set<{ bytes: number; grant: () => void }>()
  function admit() {
    for (const request of waiting) {
      // A picture that is larger than all of it still has its turn.
      if (used > 0 && used + request.bytes > limit) return
      waiting.delete(request)
      used += request.bytes
      request.grant()
    }
  }
  return {
    reserve(bytes, onGranted) {
      let isGranted = false
      const request = {
        bytes,
        grant() {
          isGranted = true
          onGranted()
        },
      }
      waiting.add(request)
      admit()
      return () => {
        waiting.delete(request)
        if (isGranted) used -= bytes
        isGranted = false
        admit()
      }
    },
  }
}
