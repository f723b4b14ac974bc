interface ProblemProps {
  id?: string
  /** With "status" a screen reader waits until the person stops typing; with "alert" it interrupts them. */
  role: 'status' | 'alert'
  children: string | null
}

/** A sentence about what was typed. It keeps its room while it is empty, so that nothing moves when it appears. */
export function Problem({ id, role, children }: ProblemProps) {
  return (
    <p id={id} className="error editor-problem" role={role}>
      {children && (
        <>
          <span aria-hidden="true">ⓘ </span>
          {children}
        </>
      )}
    </p>
  )
}
