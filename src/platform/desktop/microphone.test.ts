/*
 * Builds registry listings as text and checks which status `parseMicrophoneConsents` reads from
 * them, so no row needs a real registry.
 */
import { expect, test } from 'vitest'
import { parseMicrophoneConsents } from './microphone.ts'

const key = String.raw`HKEY_CURRENT_USER\Software\Microsoft\Windows\CurrentVersion\CapabilityAccessManager\ConsentStore\microphone`
const line = (name: string, value: string) => `\r\n${key}${name}\r\n    Value    REG_SZ    ${value}\r\n`

// Each row gives the machine's listing, then the person's. The pattern takes in only the key
// itself and `NonPackaged`, so the `Deny` below `Some.Camera_8wek` is passed over and `granted`
// remains.
test.each([
  ['nothing is said', '', '', 'granted'],
  ['all is allowed', line('', 'Allow'), line('', 'Allow') + line(String.raw`\NonPackaged`, 'Allow'), 'granted'],
  ['the person refuses every program', '', line('', 'Deny'), 'denied'],
  ['the person refuses desktop programs', '', line('', 'Allow') + line(String.raw`\NonPackaged`, 'Deny'), 'denied'],
  [
    'the person refuses another program',
    '',
    line('', 'Allow') + line(String.raw`\Some.Camera_8wek`, 'Deny'),
    'granted',
  ],
  ['the computer refuses it to everybody', line('', 'Deny'), line('', 'Allow'), 'restricted'],
])('Windows lets the browser hear when %s', (_when, ofMachine, ofPerson, status) => {
  expect(parseMicrophoneConsents(ofMachine, ofPerson)).toBe(status)
})
