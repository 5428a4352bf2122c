import { sessionBus } from 'dbus-native'

const service = 'org.freedesktop.secrets'
const collection = 'org.freedesktop.Secret.Collection'
const answerMs = 2000

/** Whether the keyring that new secrets go to is open now. Reading it would have a locked one ask its person. */
export async function isKeyringUnlocked(): Promise<boolean> {
  try {
    const bus = sessionBus({ reconnect: false })
    const answer = Promise.withResolvers<unknown>()
    bus.connection.on('error', answer.reject)
    const timer = setTimeout(answer.reject, answerMs, new Error('The keyring does not answer'))
    const read = bus.invoke({
      destination: service,
      path: '/org/freedesktop/secrets/aliases/default',
      interface: 'org.freedesktop.DBus.Properties',
      member: 'Get',
      signature: 'ss',
      body: [collection, 'Locked'],
    })
    read.then(answer.resolve, answer.reject)
    try {
      return (await answer.promise) === false
    } finally {
      clearTimeout(timer)
      bus.connection.end()
    }
  } catch {
    return false
  }
}
