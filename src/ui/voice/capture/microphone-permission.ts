import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/** The operating system's permission for the microphone. */
export interface MicrophoneGate {
  isAborted: () => boolean
  /** Whether the system has such a permission. */
  isSupported: () => boolean
  getStatus: () => Promise<unknown>
  requestAccess: () => Promise<boolean>
}

export async function requestMicrophonePermission(gate: MicrophoneGate): Promise<'aborted' | 'denied' | 'proceed'> {
  if (gate.isAborted()) return 'aborted'
  if (!gate.isSupported()) return 'proceed'
  const status = await gate.getStatus()
  if (gate.isAborted()) return 'aborted'
  if (status === 'denied' || status === 'restricted') return 'denied'
  if (status !== 'not-determined') return 'proceed'
  const isGranted = await gate.requestAccess()
  if (gate.isAborted()) return 'aborted'
  return isGranted ? 'proceed' : 'denied'
}

/** The permission on the computer that shows the page, which may be another one than the back end's. */
export function createMicrophoneGate(isAborted: () => boolean): MicrophoneGate {
  const getStatus = getHostBridge()?.microphone?.getStatus
  return {
    isAborted,
    isSupported: () => getStatus !== undefined,
    getStatus: async () => getStatus?.(),
    requestAccess: askByOpening,
  }
}

/** Opens the microphone for a moment, because that makes the system ask for the permission. */
async function askByOpening(): Promise<boolean> {
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
    for (const track of stream.getTracks()) track.stop()
    return true
  } catch (err) {
    if ((err as Error).name === 'NotAllowedError') return false
    throw err
  }
}
