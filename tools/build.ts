// Builds the program as it is run and shipped, into `out`.
import { bundleProgram } from './build/bundle.ts'

await bundleProgram('src/main/main.ts', 'out')
