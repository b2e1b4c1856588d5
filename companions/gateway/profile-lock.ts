/** The lock of one profile. It is free again however its holder dies. */
import { connect, createServer, type Server } from "node:net";
import { lockAddress } from "../../tools/lock-address.mjs";

const addressOf = (fingerprint: string) => lockAddress(`pellowmarsh-profile-${fingerprint}`);

export class ProfileLock {
  readonly #server: Server;

  private constructor(server: Server) {
    this.#server = server;
  }

  /** Takes the lock, waiting up to `waitMs` for its holder; null when it stays held. */
  static async take(fingerprint: string, waitMs = 0): Promise<ProfileLock | null> {
    const deadline = performance.now() + waitMs;
    for (;;) {
      const lock = await ProfileLock.#bind(fingerprint);
      if (lock || performance.now() >= deadline) return lock;
      await new Promise((resolve) => setTimeout(resolve, 25));
    }
  }

  /** Asks without taking the lock, which would keep others away meanwhile. */
  static isHeld(fingerprint: string): Promise<boolean> {
    return new Promise((resolve) => {
      const visitor = connect(addressOf(fingerprint), () => {
        visitor.destroy();
        resolve(true);
      });
      visitor.once("error", () => resolve(false));
    });
  }

  static #bind(fingerprint: string): Promise<ProfileLock | null> {
    return new Promise((resolve, reject) => {
      const server = createServer((visitor) => visitor.destroy());
      server.once("error", (error: NodeJS.ErrnoException) => {
        if (error.code === "EADDRINUSE") resolve(null);
        else reject(error);
      });
      server.listen(addressOf(fingerprint), () => resolve(new ProfileLock(server)));
    });
  }

  release(): Promise<void> {
    return new Promise((resolve) => this.#server.close(() => resolve()));
  }
}
