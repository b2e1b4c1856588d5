/** The script of the host's own small windows: shows the card that was put in front of it. */
import type { Card, FromSmallWindow, ToSmallWindow } from "../../small-wire.ts";
import { HostLine } from "../host-line.ts";
import { showBox } from "./box.ts";
import { showChooser } from "./chooser.ts";
import { showDesk } from "./desk.ts";

declare const hostCard: Card;

const line = new HostLine<FromSmallWindow, ToSmallWindow>();
if (hostCard.look === "box") showBox(line, hostCard);
else if (hostCard.look === "chooser") showChooser(line, hostCard);
else showDesk(line);
