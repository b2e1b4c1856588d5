/*
 * Draws the start page: a few notices, the gateway's tasks and links to the other views. `Tasks`
 * works through one path at the gateway, where GET lists, POST starts and DELETE ends a task.
 * Starting or ending one doesn't touch the list directly; what is shown comes from the answer to a
 * question whose key contains the gateway's activity.
 */
import { Button, Section, useAnswer } from "../controls.tsx";
import { LastImport } from "../last-import.tsx";
import { PutOff } from "../put-off.tsx";
import type { ViewProps } from "../views.ts";
import "./home.css";

interface Task {
  readonly id: string;
  readonly endsAt: string;
  readonly keep: boolean;
}

const TASKS = "/api/companion/tasks";

/** Says what this page is, gives the gateway something to do, and leads to everything else. */
export function HomeView({ desktop, gateway, navigation, views }: ViewProps) {
  // The button for a session appears only while `navigation.session` isn't null, and the cards
  // leave out this page by comparing the component itself.
  return (
    <>
      <p class="stand-in">
        <strong>You are trying the desktop shell.</strong> This page stands in for the Pellowmarsh Control UI,
        and a small program for the agent's gateway. Everything around them is the real application.
      </p>
      {navigation.session !== null && (
        <div class="row">
          <Button run={() => navigation.go("/chat/new", null)}>Begin a new session</Button>
        </div>
      )}
      <PutOff desktop={desktop} />
      <LastImport desktop={desktop} gateway={gateway} />
      <Tasks gateway={gateway} />
      <ul class="cards" aria-label="What there is to see">
        {views
          .filter(({ Content }) => Content !== HomeView)
          .map(({ path, name, about }) => (
            <li key={path}>
              <a href={path}>{name}</a>
              <p>{about}</p>
            </li>
          ))}
      </ul>
    </>
  );
}

function Tasks({ gateway }: Pick<ViewProps, "gateway">) {
  const isReady = gateway.connection?.status === "ready";
  // While the gateway isn't ready, the answer is an empty list without a request. The key joins
  // readiness, instance and activity, so another `instanceId` or a changed count gives a new key.
  const { value: tasks = [], error } = useAnswer(
    async () => (isReady ? gateway.ask<readonly Task[]>("GET", TASKS) : []),
    `${isReady} ${gateway.connection?.instanceId} ${JSON.stringify(gateway.activity)}`,
  );
  // Returns the handler rather than starting anything, since `start(false)` itself runs during
  // rendering. 600 seconds are ten minutes.
  const start = (keep: boolean) => () => gateway.ask("POST", TASKS, { seconds: 600, keep });
  return (
    <Section title="Tasks">
      <p>
        A task is a program that the gateway runs for the agent. Leave one running and quit: the desktop asks
        before it ends your work.
      </p>
      {error && <p class="error">{error}</p>}
      {tasks.length > 0 && (
        <ul class="list">
          {tasks.map(({ id, endsAt, keep }) => (
            <li key={id}>
              <span>
                {keep ? "A stubborn task" : "A task"}{" "}
                <small>until {new Date(endsAt).toLocaleTimeString()}</small>
              </span>
              <Button run={() => gateway.ask("DELETE", `${TASKS}/${id}`)}>End</Button>
            </li>
          ))}
        </ul>
      )}
      <div class="row">
        <Button look="main" disabled={!isReady} run={start(false)}>
          Start a task
        </Button>
        <Button disabled={!isReady} run={start(true)}>
          Start one that won't stop when asked
        </Button>
      </div>
    </Section>
  );
}
