/** A window of the person's, on any machine. */
export interface WindowEntry {
  id: string
  label: string
  /** The host that it shows; null for its own machine. */
  remote: string | null
  localMachine: boolean
  machineKey?: string
  /** How much waits there. */
  waiting: number
}

/** Another machine where something waits, by the window that has the most. */
export interface WaitingMachine {
  /** Null for this computer. */
  remote: string | null
  name: string | null
  machineKey: string | null
  waiting: number
  windowId: string
}

/** What waits on each other machine than that of the window `selfId`; nothing while that window is not listed. */
export function listOtherWaitingWindows(entries: readonly WindowEntry[], selfId: string | null): WaitingMachine[] {
  const self = entries.find(({ id }) => id === selfId)
  if (!self) return []
  const byKey = self.machineKey !== undefined
  const groupOf = ({ machineKey, remote }: WindowEntry) => (byKey ? (machineKey ?? `remote:${remote}`) : remote)
  const groups = Map.groupBy(entries, groupOf)
  groups.delete(groupOf(self))

  const found = [...groups].flatMap(([key, windows]) => {
    const busiest = windows.reduce((most, window) => (window.waiting > most.waiting ? window : most))
    const { id: windowId, label: name, localMachine, waiting } = busiest
    if (waiting <= 0) return []
    return [{ remote: localMachine ? null : busiest.remote, name, machineKey: byKey ? key : null, waiting, windowId }]
  })
  const isShared = (remote: string | null) =>
    remote !== null && found.filter((machine) => machine.remote === remote).length > 1
  return found.map((machine) => (isShared(machine.remote) ? machine : { ...machine, name: machine.remote }))
}
