/*
 * Pins which connections are accepted, the message that refuses each of the others, and when two
 * connections share a server key. Most refusals change one field of `box`, a small valid SSH
 * connection, so the message can be traced to that field.
 */
import { expect, test } from 'vitest'
import { parseConnectionConfig, readConnectionConfig, serverKey } from './connection-config.ts'

const box = { id: 'c1', name: 'Box', type: 'ssh', sshHost: 'Example.Host' }

test('a connection keeps its known fields alone', () => {
  const fields = { ...box, sshUser: null, accent: 'teal', notificationsMuted: true, sshPort: 2222 }
  expect(parseConnectionConfig({ ...fields, extra: 1 })).toEqual({ ...fields, sshUser: undefined })
  // An unknown accent or a mute flag that is no boolean is dropped silently, whereas a bad port or
  // host throws.
  expect(parseConnectionConfig({ ...box, accent: 'plaid', notificationsMuted: 1 })).toEqual(box)
  expect(parseConnectionConfig({ id: 'l', name: '', type: 'loopback' })).toEqual({
    id: 'l',
    name: '',
    type: 'loopback',
  })
  // `%` is allowed in a host but not in a user, and a backslash the other way round.
  expect(parseConnectionConfig({ ...box, sshHost: 'fe80::1%eth0', sshUser: 'CORP\\ada' })).toBeDefined()
})

// The first broken rule gives the message. `toString` is inherited by plain objects, so a careless
// lookup of types would accept it.
test.each([
  [null, 'Invalid connection config.'],
  [{ ...box, id: '' }, 'Connection id is required.'],
  [{ ...box, id: '../../x' }, 'Connection id can only hold letters, digits, "-" and "_".'],
  [{ ...box, id: 'a\nHost *' }, 'Connection id can only hold letters, digits, "-" and "_".'],
  [{ ...box, name: 3 }, 'Connection name is required.'],
  [{ ...box, type: 'toString' }, 'Unknown connection type.'],
  [{ ...box, sshPort: '22' }, 'SSH port must be a number.'],
  [{ ...box, sshPort: 70_000 }, 'SSH port must be between 1 and 65535.'],
  [{ ...box, sshIdentityFile: '/k\nProxyCommand x' }, "Invalid connection field 'sshIdentityFile'."],
  [{ ...box, sshHost: ' ' }, 'SSH host is required.'],
  [{ ...box, sshHost: ' -oProxyCommand=x' }, 'SSH host cannot start with "-".'],
  [{ ...box, sshUser: '-oProxyCommand=x' }, 'SSH user cannot start with "-".'],
  [{ ...box, sshAlias: 'a|b' }, 'SSH alias cannot contain quotes, & | < > ^ % !, or control characters.'],
  [{ ...box, type: 'wsl', wslDistro: ' ' }, 'WSL distro is required.'],
])('%j is refused', (value, message) => {
  expect(() => parseConnectionConfig(value)).toThrow(message)
  expect(readConnectionConfig(value)).toBeUndefined()
})

test('connections to the same server share its key', () => {
  // The host is lowercased, a missing user leaves its place empty, and a missing port counts as
  // 22.
  expect(serverKey(parseConnectionConfig(box))).toBe('ssh:example.host||22')
  expect(serverKey({ type: 'ssh', sshHost: 'example.host', sshUser: 'me', sshPort: 2 })).toBe('ssh:example.host|me|2')
  expect(serverKey({ type: 'wsl', wslDistro: 'Debian' })).toBe('wsl:debian')
  expect(serverKey({ type: 'local-daemon' })).toBeUndefined()
})
