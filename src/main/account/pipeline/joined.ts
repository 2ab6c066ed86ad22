import { AppCoreError } from '@quorl/app-core/lib'

type Joined<Answers extends object[]> = Answers extends [
  infer First,
  ...infer Rest extends object[],
]
  ? First & Joined<Rest>
  : unknown

/** What several parts answer. Of two answers to one question, one would silently count for nothing. */
export function joined<Answers extends object[]>(...answers: Answers): Joined<Answers> {
  const names = answers.flatMap((answer) => Object.keys(answer))
  const twice = names.find((name, at) => names.indexOf(name) !== at)
  if (twice) throw new AppCoreError('ERR_CORE_PORT_TWICE', `two parts answer ${twice}`)
  return Object.assign({}, ...answers)
}
