import { confirmAfter, confirmAfterMs } from '#common/server/socket.ts'

/** Tells the server how much the page has handled, so that it sends no more than the page can take. */
export function createDeliveryConfirmation(confirm: (handled: number) => void) {
  let handled = 0
  let confirmed = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function tell() {
    clearTimeout(timer)
    timer = undefined
    confirmed = handled
    confirm(handled)
  }

  return {
    /** Lengths count from the opening of each socket. */
    restart(): void {
      handled = confirmed = 0
    },
    handled(length: number): void {
      handled += length
      if (handled - confirmed >= confirmAfter) tell()
      else timer ??= setTimeout(tell, confirmAfterMs)
    },
    stop(): void {
      clearTimeout(timer)
      timer = undefined
    },
  }
}
