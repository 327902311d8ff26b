/** What the reader of class files finds in a class. */

export interface MethodCall {
  /** Internal class name, parts separated by "/". */
  owner: string
  name: string
  descriptor: string
  kind: 'virtual' | 'special' | 'static' | 'interface' | 'dynamic'
}

/** A call whose target is only determined at run time. */
export interface DynamicCall {
  name: string
  descriptor: string
  /** For texts that are joined: the result, with the character 1 in place of each value. */
  recipe: string | undefined
  /** The method behind the call, if the class names one. */
  target: MethodCall | undefined
}

export interface MethodSummary {
  name: string
  descriptor: string
  isStatic: boolean
  isNative: boolean
  isAbstract: boolean
  isSynthetic: boolean
  hasCode: boolean
  /** Size of the whole code attribute, in bytes. */
  codeSize: number
  callsRead: boolean
  /** At most 120, in code order. */
  calls: MethodCall[]
}

export interface ClassAccess {
  isPublic: boolean
  isInterface: boolean
  isAbstract: boolean
  isEnum: boolean
  isSynthetic: boolean
  isAnnotation: boolean
  isModule: boolean
}

export interface ClassRecord {
  ok: true
  minor: number
  major: number
  javaVersion: number | null
  name: string | null
  superName: string | null
  interfaces: (string | null)[]
  sourceFile: string | null
  access: ClassAccess
  fields: number
  methods: MethodSummary[]
  refs: { classes: string[]; methods: MethodCall[]; fields: Omit<MethodCall, 'kind'>[] }
  literals: string[]
  /** Texts that its code puts together. */
  built: string[]
  /** Its code contains arrays of numbers or short pieces that could be a hidden text. */
  spells: boolean
  utf8: string[]
  handles: { kind: number; ref: number }[]
  /**
   * Methods that the class refers to, but that are in no list of calls. They are passed on as references,
   * called after the list was full, or never called.
   */
  uncalled: MethodCall[]
  /** Methods that are passed on as references, only listed when many classes are read. */
  passed: MethodCall[]
  bootstrapMethods: number
  /** Classes of the game that this mixin changes. */
  changes: string[]
  /** It is such a mixin, and names the method that returns the key of the game's session. */
  asksForKey?: boolean
  /** Reading stopped before the end of the class. */
  truncated: boolean
  /** Some code was not searched for calls. */
  callsTruncated: boolean
  /** The class file itself, for a closer look at its code. */
  data?: Buffer
}
