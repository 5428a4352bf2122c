import type { editorIds } from '#contract/settings/choices.ts'

export type EditorId = (typeof editorIds)[number]

/** A program that opens files at a line. */
export interface EditorDefinition {
  id: EditorId
  name: string
  /** How it is told the line and column; without one it is only given the path. */
  positionStyle?: 'vscode' | 'zed' | 'jetbrains' | 'xcode'
  /** The address by which an editor is opened that has one; `{path}` stands for the file. */
  protocol?: string
  /** Looked for on the search path; one with a slash is a place of its own. */
  commands?: readonly string[]
  /** Matches the file that such a command leads to, where another program has a command of the same name. */
  pathShimMarker?: RegExp
  /** Names of applications on macOS. */
  macApps?: readonly string[]
  /** Executables on Windows, from a folder of its environment on. A star stands for any version. */
  winPaths?: readonly string[]
  /** Executables on Windows as seen from inside WSL, below the folder of a person's or of everybody's programs. */
  wslLaunchers?: readonly string[]
  /** Kinds of other machines whose folders it opens by itself. */
  remoteKinds?: readonly ('ssh' | 'wsl')[]
}

/** The family of Visual Studio Code, whose members install in the same way. */
const codeEditor = (
  id: EditorId,
  name: string,
  command: string,
  folder: string,
  { macApp = name, ...more }: Partial<EditorDefinition> & { macApp?: string } = {},
): EditorDefinition => ({
  id,
  name,
  positionStyle: 'vscode',
  commands: [command],
  macApps: [macApp],
  winPaths: [`%LOCALAPPDATA%\\Programs\\${folder}.exe`, `%ProgramFiles%\\${folder}.exe`],
  wslLaunchers: [`Programs/${folder.replaceAll('\\', '/')}.exe`, `${folder.replaceAll('\\', '/')}.exe`],
  remoteKinds: ['ssh', 'wsl'],
  ...more,
})

const jetbrainsEditor = (
  id: EditorId,
  name: string,
  commands: readonly string[],
  { program = commands[0], macApps = [name] }: { program?: string | undefined; macApps?: readonly string[] } = {},
): EditorDefinition => ({
  id,
  name,
  positionStyle: 'jetbrains',
  commands,
  macApps,
  winPaths: [
    `%LOCALAPPDATA%\\Programs\\${name}*\\bin\\${program}64.exe`,
    `%ProgramFiles%\\JetBrains\\${name}*\\bin\\${program}64.exe`,
  ],
})

export const editorDefinitions: readonly EditorDefinition[] = [
  codeEditor('vscode', 'Visual Studio Code', 'code', 'Microsoft VS Code\\Code', {
    // Cursor brings a command `code` too.
    pathShimMarker: /^(?!.*cursor)/i,
  }),
  codeEditor(
    'vscode-insiders',
    'Visual Studio Code Insiders',
    'code-insiders',
    'Microsoft VS Code Insiders\\Code - Insiders',
    { macApp: 'Visual Studio Code - Insiders' },
  ),
  codeEditor('vscodium', 'VSCodium', 'codium', 'VSCodium\\VSCodium', { remoteKinds: [] }),
  codeEditor('cursor', 'Cursor', 'cursor', 'cursor\\Cursor'),
  codeEditor('windsurf', 'Windsurf', 'windsurf', 'Windsurf\\Windsurf'),
  {
    id: 'zed',
    name: 'Zed',
    positionStyle: 'zed',
    commands: ['zeditor', 'zedit', 'zed'],
    // The event daemon of ZFS has that name too.
    pathShimMarker: /zedit|zed\.app|[\\/]zed[\\/]/i,
    macApps: ['Zed'],
    winPaths: ['%LOCALAPPDATA%\\Programs\\Zed\\Zed.exe'],
  },
  {
    id: 'sublime-text',
    name: 'Sublime Text',
    positionStyle: 'zed',
    commands: ['subl'],
    macApps: ['Sublime Text'],
    winPaths: ['%ProgramFiles%\\Sublime Text\\subl.exe'],
  },
  { id: 'nova', name: 'Nova', protocol: 'nova://open?path={path}' },
  {
    id: 'xcode',
    name: 'Xcode',
    positionStyle: 'xcode',
    // The `xed` on the search path is there without Xcode, and on Linux it is another editor.
    commands: ['/Applications/Xcode.app/Contents/Developer/usr/bin/xed'],
    macApps: ['Xcode'],
  },
  {
    ...jetbrainsEditor('android-studio', 'Android Studio', ['studio', 'android-studio']),
    winPaths: ['%ProgramFiles%\\Android\\Android Studio\\bin\\studio64.exe'],
  },
  jetbrainsEditor('intellij-idea', 'IntelliJ IDEA', ['idea', 'intellij-idea-ultimate', 'intellij-idea-community'], {
    macApps: ['IntelliJ IDEA', 'IntelliJ IDEA Ultimate', 'IntelliJ IDEA CE'],
  }),
  jetbrainsEditor('webstorm', 'WebStorm', ['webstorm']),
  jetbrainsEditor('phpstorm', 'PhpStorm', ['phpstorm']),
  jetbrainsEditor('pycharm', 'PyCharm', ['pycharm', 'pycharm-professional', 'pycharm-community'], {
    macApps: ['PyCharm', 'PyCharm Professional Edition', 'PyCharm CE'],
  }),
  jetbrainsEditor('rubymine', 'RubyMine', ['rubymine']),
  jetbrainsEditor('goland', 'GoLand', ['goland']),
  jetbrainsEditor('clion', 'CLion', ['clion']),
  jetbrainsEditor('rider', 'Rider', ['rider'], { macApps: ['Rider', 'JetBrains Rider'] }),
  jetbrainsEditor('rustrover', 'RustRover', ['rustrover']),
]
