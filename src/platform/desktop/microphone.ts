import { spawnCapture } from '#backend/foundation/processes/run-program.ts'
import { windowsSystemProgram } from '#backend/foundation/processes/windows-system-program.ts'
import type { Microphone, MicrophoneStatus } from '../services.ts'
import { createOpener } from './opener.ts'

const consents = String.raw`Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone`

/** Linux keeps the microphone from no program, and macOS asks by itself when the browser opens it. */
export function createMicrophone(platform: NodeJS.Platform = process.platform): Microphone | null {
  const opener = createOpener()
  if (platform === 'darwin') {
    const settings = 'x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone'
    return { status: null, openSettings: () => opener.external(settings) }
  }
  if (platform !== 'win32') return null
  return {
    async status() {
      const [ofMachine, ofPerson] = await Promise.all([readConsents('HKLM'), readConsents('HKCU')])
      return parseMicrophoneConsents(ofMachine, ofPerson)
    },
    openSettings: () => opener.external('ms-settings:privacy-microphone'),
  }
}

async function readConsents(root: 'HKLM' | 'HKCU'): Promise<string> {
  const args = ['query', `${root}\\${consents}`, '/s', '/v', 'Value']
  const outcome = await spawnCapture(windowsSystemProgram('reg.exe'), args)
  return outcome.kind === 'result' ? outcome.result.stdout : ''
}

/**
 * Reads the consents in Windows' registry, where each key is followed by its value. Below the first one stand programs,
 * and `NonPackaged` for all that no store has brought.
 */
export function parseMicrophoneConsents(ofMachine: string, ofPerson: string): MicrophoneStatus {
  const valuesOf = (output: string) =>
    Array.from(output.matchAll(/\\microphone(?:\\NonPackaged)?\r?\n\s+Value\s+REG_SZ\s+(\w+)/g), ([, value]) => value)
  if (valuesOf(ofMachine).includes('Deny')) return 'restricted'
  const own = valuesOf(ofPerson)
  if (own.includes('Deny')) return 'denied'
  return own.includes('Prompt') ? 'not-determined' : 'granted'
}
