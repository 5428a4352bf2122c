import type { MessageCatalog } from '../catalog.ts'

/** Windows that show other machines, and how they come to do so. */
export const remoteWindows = {
  'remote.hostWindow.setOwnDisplayFailed': 'Unable to change how this host looks',
  'remote.host.saveFailed': 'Unable to save the host',

  'remote.connect.failed': 'Unable to connect to {name}',
  'remote.connect.refused':
    'It accepted none of your keys, and no password. Check the user name and the key in the settings of this host.',
  'remote.connect.unreachable':
    'It does not answer. Check that it is switched on, and that its address and port are right.',
  'remote.connect.wslMissing': 'There is no WSL distribution {distro} on this computer any more.',

  'remote.sshPrompt.authNeeded': '{name} asks for a password or another answer. Connect again to give it.',
  'remote.sshPrompt.otpUnsupported':
    '{name} asks for a one-time code with each command. Set up a key for it, then connect again.',
  'remote.sshPrompt.passwordExpired':
    '{name} wants a new password. Sign in to it in a terminal once and set one, then connect again.',
  'remote.sshPrompt.thisMachine': 'This machine',
  'remote.sshPrompt.timedOut': 'The question of the host was not answered in time. Connect again to answer it.',

  'remote.sshPrompt.account': 'For the account {account}.',
  'remote.sshPrompt.connecting': 'To connect to {name}.',
  'remote.sshPrompt.lineBreak': 'An answer is a single line.',
  'remote.sshPrompt.otherLabel': 'Answer',
  'remote.sshPrompt.otherTitle': '{name} asks a question',
  'remote.sshPrompt.otpLabel': 'Code',
  'remote.sshPrompt.otpTitle': 'One-time code',
  'remote.sshPrompt.passphraseBody': 'It opens the key {keyPath} on this computer.',
  'remote.sshPrompt.passphraseBodyNoKey': 'It opens a key on this computer.',
  'remote.sshPrompt.passphraseLabel': 'Passphrase',
  'remote.sshPrompt.passphraseTitle': 'Passphrase of your key',
  'remote.sshPrompt.passwordLabel': 'Password',
  'remote.sshPrompt.passwordTitle': 'Password for {name}',
  'remote.sshPrompt.pinLabel': 'PIN',
  'remote.sshPrompt.pinTitle': 'PIN of your security key',
  'remote.sshPrompt.remember': 'Remember it until Orvane quits',
  'remote.sshPrompt.secondsLeft': {
    one: 'The host waits {count} more second.',
    other: 'The host waits {count} more seconds.',
  },
  'remote.sshPrompt.skipKey': 'Go on without this key',
  'remote.sshPrompt.submit': 'Continue',
  'remote.sshPrompt.tooLong': 'That is too long for an answer.',

  'remote.server.restartFailed': 'Unable to restart the server on {host}',
  'remote.server.stopFailed': 'Unable to stop the server on {host}',
  'remote.server.updateFailed': 'Unable to update the server on {host}',

  'remote.cleanup.keyLeft': 'Your key is still in its list of authorised keys.',
  'remote.cleanup.removed': '{name} was removed',
  'remote.cleanup.removedPartly': '{name} was removed, but not everything on it',
  'remote.cleanup.serverLeft': 'The server is still installed there.',
} as const satisfies MessageCatalog
