/** What the store needs of `node:fs/promises`. */
export type FileSystem = Pick<
  typeof import('node:fs/promises'),
  'open' | 'stat' | 'readFile' | 'mkdir' | 'readdir' | 'rename' | 'unlink'
>
