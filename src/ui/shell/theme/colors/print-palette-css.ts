/*
 * Prints the palette style sheet to standard output, to be redirected into `palette.css`.
 */
import { formatPaletteCss } from './palette-css.ts'

process.stdout.write(formatPaletteCss())
