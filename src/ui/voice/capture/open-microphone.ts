import type { DeviceChoice } from '#contract/settings/voice-choices.ts'

export interface MicrophoneOptions {
  mediaDevices?: Pick<MediaDevices, 'getUserMedia' | 'enumerateDevices'>
  readChoice?: () => DeviceChoice | null
  saveChoice?: (choice: DeviceChoice) => void
  /** Called when the chosen device isn't there and the default one is used. */
  notice?: (kind: 'audioinput', label: string) => void
}

/** Missing devices that the person was told of already, so that they hear it once. */
const toldAbsences = new WeakMap<object, Set<string>>()

const isAbsent = (err: unknown) => err instanceof DOMException && err.name === 'NotFoundError'
const isUnsatisfiable = (err: unknown) =>
  err instanceof DOMException
    ? err.name === 'OverconstrainedError'
    : (err as Error | null)?.name === 'OverconstrainedError'

/** The microphone that the person chose, wherever it is plugged in now, or else the default one. */
export async function openMicrophone({
  mediaDevices = navigator.mediaDevices,
  readChoice,
  saveChoice,
  notice,
}: MicrophoneOptions = {}): Promise<MediaStream> {
  const told = toldAbsences.get(mediaDevices) ?? new Set()
  const openDefault = () => mediaDevices.getUserMedia({ audio: true })
  const openExactly = (id: string) => mediaDevices.getUserMedia({ audio: { deviceId: { exact: id } } })
  const choice = readChoice?.()
  if (!choice) return openDefault()

  try {
    const stream = await openExactly(choice.id)
    told.delete(choice.id)
    return stream
  } catch (err) {
    if (!isAbsent(err) && !isUnsatisfiable(err)) throw err
  }
  const devices = await mediaDevices.enumerateDevices()
  const moved = devices.find(
    ({ kind, label, deviceId }) => kind === 'audioinput' && label === choice.label && deviceId !== choice.id,
  )
  if (moved && choice.label !== '') {
    try {
      const stream = await openExactly(moved.deviceId)
      saveChoice?.({ id: moved.deviceId, label: choice.label })
      return stream
    } catch (err) {
      if (!isAbsent(err) && !isUnsatisfiable(err)) throw err
    }
  }
  const stream = await openDefault()
  if (!told.has(choice.id)) notice?.('audioinput', choice.label)
  toldAbsences.set(mediaDevices, told.add(choice.id))
  return stream
}
