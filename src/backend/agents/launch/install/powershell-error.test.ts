/*
 * Feeds printed PowerShell output, line by line, to `powershellErrorMessage` and checks the one
 * sentence that comes back, or null where there is nothing to tell.
 */
import { expect, test } from 'vitest'
import { powershellErrorMessage } from './powershell-error.ts'

/**
 * Stands between the message and the category in both full errors. The parser walks up past the
 * `+` lines and the location to reach the message.
 */
const position = ['At line:1 char:1', '+ irm https://example.test/install.ps1 | iex', '+ ~~~']

// The first case breaks its category over two lines, so they must be joined before the exception's
// name can be read.
test.each([
  {
    name: 'a web page in place of the script',
    lines: [
      "iex : The term 'System.Xml.XmlDocument' is not recognized as the name of a cmdlet.",
      ...position,
      '    + CategoryInfo          : ObjectNotFound: (System.Xml.XmlDocument:String) [Invoke-Expression], ',
      '   CommandNotFoundException',
      '    + FullyQualifiedErrorId : CommandNotFoundException',
    ],
    message:
      'the install script did not download (the server sent System.Xml.XmlDocument instead of a script). A proxy or network filter may be blocking it.',
  },
  {
    name: 'a message of two lines',
    lines: [
      'Downloading…',
      'irm : The remote name could not be resolved: ',
      "  'example.test'",
      ...position,
      '    + CategoryInfo          : InvalidOperation: (System.Net.HttpWebRequest:HttpWebRequest) [irm], WebException',
    ],
    message: "irm : The remote name could not be resolved: 'example.test'",
  },
  { name: 'no message', lines: ['    + CategoryInfo : NotSpecified: (:) [], Exception'], message: null },
  { name: 'no error', lines: ['Installed.'], message: null },
])('reads $name', ({ lines, message }) => {
  expect(powershellErrorMessage(lines)).toBe(message)
})
