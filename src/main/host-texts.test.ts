import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { hostLanguage, setLanguage } from "./host-texts";

test("the main process has its own texts in every language of the page", () => {
  const dictionaries = readdirSync(join(import.meta.dirname, "../../page/texts")).filter((file) => /json$/.test(file));
  for (const file of dictionaries) {
    setLanguage(file.slice(0, -5));
    expect(`${hostLanguage()}.json`).toBe(file);
  }
});
