/*
 * Prints the bundled boot script to standard output, to be redirected into `public/boot-theme.js`.
 */
import { bundleBootTheme } from './bundle-boot-theme.ts'

process.stdout.write(await bundleBootTheme())
