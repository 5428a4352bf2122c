import { expect, test } from 'vitest'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { dictationController, registerDictation, type StopReason } from './registration.ts'
import { readSpokenCommand } from './spoken-commands.ts'

test.each([
  ['Send.', 'send'],
  ['¡Enviar!', 'send'],
  ['clear', 'clear'],
  ['Send it to the printer', undefined],
  ['', undefined],
])('%o is the command %o', (text, command) => {
  expect(readSpokenCommand(text)).toBe(command)
})

test('a second dictation ends the first, whose text stays where it is', () => {
  const stops: [string, StopReason][] = []
  const register = (target: string) =>
    registerDictation({
      phase: 'recording',
      target,
      stop: (reason) => stops.push([target, reason]),
      isOnScreen: () => true,
    })
  const [first, second] = [register('first'), register('second')]
  first.setPhase('transcribing')
  first.release()
  expect(isPageNeeded()).toBe(true)
  expect(dictationController.read()).toMatchObject({ phase: 'recording', target: 'second' })
  let changes = 0
  const unsubscribe = dictationController.subscribe(() => changes++)
  second.setPhase('recording')
  second.setPartial('some words')
  expect([changes, dictationController.partial.read()]).toEqual([0, 'some words'])
  expect([dictationController.stop(), stops]).toEqual([
    true,
    [
      ['first', 'keep-draft'],
      ['second', 'follow-setting'],
    ],
  ])
  second.release()
  expect([changes, dictationController.stop(), isPageNeeded()]).toEqual([1, false, false])
  unsubscribe()
})
