/*
 * Checks the arguments and the reading of answers alone; no dialog program is started.
 */
import { expect, test } from 'vitest'
import { kdialog, zenity } from './linux-dialogs.ts'

/**
 * Cancel is button 1, which leaves 0 to accept and 2 as the extra one. Zenity ends with 1 for both
 * others and prints the extra's label, while kdialog has a code for each.
 */
const quit = { message: 'Quit?', buttons: ['Quit', 'Cancel', 'Details'], cancelId: 1 }

test.each([
  { program: 'zenity', code: 0, output: '', answer: 0 },
  { program: 'zenity', code: 1, output: '', answer: 1 },
  { program: 'zenity', code: 1, output: 'Details\n', answer: 2 },
  { program: 'kdialog', code: 0, output: '', answer: 0 },
  { program: 'kdialog', code: 1, output: '', answer: 2 },
  { program: 'kdialog', code: 2, output: '', answer: 1 },
] as const)(
  '$program that ends with $code and prints "$output" means button $answer',
  ({ program, code, output, answer }) => {
    const { read } = { zenity, kdialog }[program].message(quit)
    expect(read(code, output)).toBe(answer)
  },
)

test('a text from outside is shown as it is, never as markup', () => {
  const message = { ...quit, message: '<a href="x">&</a>' }
  expect(zenity.message(message).args).toContain('--no-markup')
  expect(kdialog.message(message).args.at(-1)).toBe('<qt>&lt;a href="x">&amp;&lt;/a></qt>')
})
