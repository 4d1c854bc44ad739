import { expect, test } from "vitest";
import { joinLists } from "../storage/join";
import { mergeCopy } from "./merge-copy";

const rules = {
  accept: (copy: unknown) => (Array.isArray(copy) ? copy : null),
  join: (base: string[], ours: string[], theirs: string[]) => joinLists(base, ours, theirs, (name) => name),
  isEmpty: (list: string[]) => list.length === 0,
};
/** An upload that added "new". */
const sent = { content: ["old", "new"], ours: ["old", "new"], base: ["old"] };

test.each([
  { name: "an empty list isn't uploaded if the server has no copy", copy: undefined, ours: [], upload: null },
  { name: "the first copy is uploaded", copy: undefined, ours: ["old"], upload: ["old"] },
  { name: "a damaged copy stays while nothing changes here", copy: "damaged", ours: ["old"], upload: null },
  { name: "a local change replaces a damaged copy", copy: "damaged", ours: ["old", "x"], upload: ["old", "x"] },
  { name: "an upload that got lost is sent again", copy: ["old"], ours: ["old", "new"], sent, upload: ["old", "new"] },
  {
    name: "an upload that arrived without an answer isn't sent again",
    copy: sent.ours,
    ours: sent.ours,
    sent,
    upload: null,
  },
  {
    name: "an entry that was deleted right after its upload stays deleted",
    copy: ["old", "new", "other"],
    ours: ["old"],
    sent,
    upload: ["old", "other"],
  },
  {
    name: "an entry that was deleted right after its upload stays deleted if the list lacks the upload",
    copy: ["old"],
    ours: ["old"],
    sent,
    upload: ["old"],
  },
])("$name", ({ copy, ours, sent, upload }) => {
  const { merged, upload: found } = mergeCopy<string[]>(rules, { copy, ours, base: sent?.ours ?? ["old"], sent });
  expect(found?.body ?? null).toEqual(upload);
  if (upload) expect(merged).toEqual(upload);
});
