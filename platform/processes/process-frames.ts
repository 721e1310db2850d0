/**
 * What goes between the main process and a worker process, beside the frames of ports: messages with the numbers of the
 * ports they bring, and sockets of pages that want to speak to one of these ports directly.
 */
export const ProcessFrame = {
  /** ProcessFrame.Message message port-ids */
  Message: 20,
  /** ProcessFrame.Road port-id greeting, with the socket beside it */
  Road: 21,
} as const
