import { errorCode } from '#contracts/core/coded-error.ts'

const ATTEMPTS = 5

/**
 * Shows a live source that is to come back by itself. One that is away says when it is there again; one whose first picture
 * only came too late, on a busy machine, says nothing more and gets another attempt.
 */
export async function whileLate<Result>(show: () => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await show()
    } catch (error) {
      if (errorCode(error) !== 'NATIVE_CAPTURE_FIRST_FRAME_TIMEOUT' || attempt === ATTEMPTS) throw error
    }
  }
}
