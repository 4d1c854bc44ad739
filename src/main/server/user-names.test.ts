import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createUserNames } from "./user-names";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "user-names-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const [ANNA, BERT] = ["anna@x.test", "bert@x.test"];

/** For each case, the users that the server sends at successive starts of the program, and their names. */
test.each<[string, [sent: unknown, name: string | null][]]>([
  [
    "a server that starts to send the id later",
    [
      [{ email: ANNA }, ANNA],
      [{ email: BERT }, BERT],
      [{ id: "1", email: ANNA }, ANNA],
      [{ id: "1" }, ANNA],
      [{ id: "1", email: "new@x.test" }, ANNA],
      [{ id: "2", email: BERT }, BERT],
    ],
  ],
  [
    "a server that sends the id only sometimes",
    [
      [{ id: "1", email: ANNA }, "1"],
      [{ id: "2", email: BERT }, "2"],
      [{ email: ANNA }, "1"],
      [{ email: BERT }, "2"],
    ],
  ],
  [
    "an unusable id",
    [
      [{ id: "", email: ANNA }, ANNA],
      [{ id: 7, email: ANNA }, ANNA],
      [{ id: "x".repeat(129), email: ANNA }, ANNA],
      [{ id: 7 }, null],
    ],
  ],
  [
    "an e-mail address in other letters",
    [
      [{ email: "Anna@X.test" }, ANNA],
      [{ email: "anna@x.TEST" }, ANNA],
    ],
  ],
  [
    "an address that passes on to another user",
    [
      [{ id: "1", email: ANNA }, "1"],
      [{ id: "2", email: ANNA }, "2"],
      [{ email: ANNA }, "2"],
      [{ id: "1" }, "1"],
    ],
  ],
  [
    "the former address of a user who has a new one",
    [
      [{ email: ANNA }, ANNA],
      [{ id: "1", email: ANNA }, ANNA],
      [{ id: "1", email: "new@x.test" }, ANNA],
      [{ email: ANNA }, `${ANNA} 1`],
      [{ id: "1" }, ANNA],
      [{ email: ANNA }, `${ANNA} 1`],
    ],
  ],
  [
    "no name at all",
    [
      [{ name: "Anna" }, null],
      [null, null],
    ],
  ],
])("every user keeps one name with %s", async (_, starts) => {
  for (const [sent, name] of starts) expect(await createUserNames(() => folder)(sent)).toBe(name);
});
