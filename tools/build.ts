// Builds the program as it is run and shipped, into `out`.
import { buildProgram } from './build/program.ts'

await buildProgram('out')
