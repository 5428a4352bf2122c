import { useCallback, useEffect, useRef, useState } from 'react'

export interface AudioDevices {
  devices: readonly MediaDeviceInfo[]
  /** The page was never given a microphone, so the browser keeps the names from it. */
  labelsHidden: boolean
  supported: boolean
  loaded: boolean
  refresh: () => Promise<void>
}

/** The microphones or speakers of this machine, as they come and go. */
export function useAudioDevices(kind: 'audioinput' | 'audiooutput'): AudioDevices {
  const media = navigator.mediaDevices as MediaDevices | undefined
  const [found, setFound] = useState<readonly MediaDeviceInfo[]>()
  const lastListing = useRef(0)
  const refresh = useCallback(async () => {
    const own = ++lastListing.current
    const listed = (await media?.enumerateDevices().catch(() => [])) ?? []
    if (own === lastListing.current) setFound(listed.filter((device) => device.kind === kind))
  }, [media, kind])
  useEffect(() => {
    if (!media) return
    const follow = () => void refresh()
    follow()
    media.addEventListener('devicechange', follow)
    return () => media.removeEventListener('devicechange', follow)
  }, [media, refresh])
  const devices = found ?? []
  return {
    devices: devices.filter(({ deviceId }) => deviceId !== '' && deviceId !== 'default'),
    labelsHidden: devices.length > 0 && devices.every(({ label }) => label === ''),
    supported: media !== undefined,
    loaded: found !== undefined,
    refresh,
  }
}
